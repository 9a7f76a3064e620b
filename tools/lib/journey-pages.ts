import { buildPages } from '../build-pages.ts'

/** Journeys open the pages as they are now. */
export async function setup(): Promise<void> {
  await buildPages({ journeys: true })
}
