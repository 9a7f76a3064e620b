import type { Logger } from '#shared/logger.ts'
import type { Main } from '../main.ts'

/** One thing that the start does. The next one begins when `run` has returned, or its promise has settled. */
export interface StartStep {
  readonly name: string
  run(main: Main): unknown
}

/** One thing that must be done before the process ends. All begin at once and have 5 seconds together. */
export interface QuitStep {
  readonly name: string
  run(main: Main): unknown
}

/** One that fails is logged, and the next one gets its turn. */
export async function runStartSteps(steps: readonly StartStep[], main: Main, log: Logger): Promise<void> {
  for (const step of steps) {
    try {
      await step.run(main)
    } catch (error) {
      log.error(`[start] "${step.name}" failed`, error)
    }
  }
}
