import { type ReactNode, StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { shell } from '#shell/page'
import './look.css'
import { FIT, type Size, START, TELL } from './jobs.ts'

/** Fetches the job that the host opened this page for, and draws it. */
export async function startPage<Job>(draw: (job: Job) => ReactNode | Promise<ReactNode>): Promise<void> {
  // A window is larger than its page by the edge that the browser draws around it.
  const frame = window.frameElement as HTMLElement | null
  if (frame) Object.assign(frame.style, { width: '100%', height: '100%' })
  const job: Job | undefined = await shell.call(START)
  if (!job) return // nobody waits for this page any more
  const page = await draw(job)
  createRoot(document.getElementById('page')!).render(<StrictMode>{page}</StrictMode>)
}

export function tell(answer: unknown): void {
  void shell.call(TELL, answer)
}

/** The page then has this size; the edge that the browser draws around it comes on top. */
export function fitWindow({ width, height }: Size): void {
  void shell.call(FIT, {
    width: Math.ceil(width + outerWidth - innerWidth),
    height: Math.ceil(height + outerHeight - innerHeight),
  })
}
