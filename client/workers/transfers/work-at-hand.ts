import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import type { TaskChoice } from '#shared/transfers/commands.ts'
import type { TransferKind } from '#shared/transfers/records.ts'

export type Choice = Omit<TaskChoice, 'kind'>

/**
 * The tasks that continue after a restart of the client (`resume`), and the files in them that the user had paused
 * (`pause`).
 */
export interface WorkAtHand {
  readonly resume: readonly Choice[]
  readonly pause: readonly Choice[]
}

type Work = Readonly<Record<TransferKind, WorkAtHand>>

const fileOf = (databaseFile: string) => `${databaseFile}.at-work`

export function keepWork(databaseFile: string, work: Work): void {
  try {
    writeFileSync(fileOf(databaseFile), JSON.stringify(work), { mode: 0o600 })
  } catch (error) {
    console.error('[transfers] the running transfers could not be saved; the user has to resume them', error)
  }
}

/** Returns the tasks that continue after a restart, and forgets them. So they continue by themselves only once. */
export function takeWork(databaseFile: string): Work | undefined {
  const file = fileOf(databaseFile)
  try {
    const work = JSON.parse(readFileSync(file, 'utf8')) as Work
    return work.upload && work.download ? work : undefined
  } catch {
    return undefined // the file is missing or damaged
  } finally {
    rmSync(file, { force: true })
  }
}
