import { envConfig } from '#shared/env-config.ts'
import type { BizError } from '#shared/errors/biz-error.ts'
import { tryDriveRequest } from '#shared/request/index.ts'
import type { TaskRecord, TransferKind } from '#shared/transfers/records.ts'
import { NO_ANSWER } from '#shared/transfers/task-tables.ts'

const FIRST_PAUSE_MS = 3000
const LONGEST_PAUSE_MS = 60_000

/** Any word of the service counts, also a refusal. */
async function isServiceThere(): Promise<boolean> {
  const [error] = await tryDriveRequest({ url: `${envConfig.cloudDriveUrl}/1/clouddrive/member`, retry: 0 })
  return error?.code !== 'NET_ERROR'
}

/** Then whatever else is tried now fails the same way. */
export async function isForNetwork({ code }: BizError): Promise<boolean> {
  return NO_ANSWER.includes(code) && !(await isServiceThere())
}

/** False when they have to wait for something else, too. */
type Resume = (kind: TransferKind, choice: { folder?: string; ids: readonly string[] }) => boolean

/**
 * Lets those tasks go on that failed for want of a network alone, once the service answers again. What the user paused,
 * and what the service or the disk refused, stays as it is.
 */
export class NetworkReturn {
  private readonly resume: Resume
  /** By the folder that they lie in; "" for tasks of their own. */
  private readonly waiting: Readonly<Record<TransferKind, Map<string, Set<string>>>> = {
    upload: new Map(),
    download: new Map(),
  }
  private timer: ReturnType<typeof setTimeout> | undefined
  private pause = FIRST_PAUSE_MS

  constructor(resume: Resume) {
    this.resume = resume
  }

  failed(kind: TransferKind, tasks: readonly TaskRecord[]): void {
    for (const { id, pid = '', errorInfo } of tasks) {
      if (!NO_ANSWER.includes(errorInfo?.code)) continue
      // A folder goes on with all its files.
      this.waiting[kind].delete(id)
      const ids = this.waiting[kind].get(pid) ?? new Set()
      this.waiting[kind].set(pid, ids.add(id))
      this.timer ??= setTimeout(() => this.look(), this.pause)
    }
  }

  close(): void {
    clearTimeout(this.timer)
    for (const folders of Object.values(this.waiting)) folders.clear()
  }

  private async look(): Promise<void> {
    const isThere = await isServiceThere()
    this.timer = undefined
    const kinds = Object.entries(this.waiting) as [TransferKind, Map<string, Set<string>>][]
    if (kinds.every(([, folders]) => folders.size === 0)) return
    if (!isThere) {
      this.pause = Math.min(this.pause * 2, LONGEST_PAUSE_MS)
      this.timer = setTimeout(() => this.look(), this.pause)
      return
    }
    this.pause = FIRST_PAUSE_MS
    for (const [kind, folders] of kinds) {
      const due = [...folders]
      folders.clear()
      for (const [folder, ids] of due) {
        if (!this.resume(kind, { ...(folder && { folder }), ids: [...ids] })) folders.set(folder, ids)
      }
      if (folders.size > 0) this.timer ??= setTimeout(() => this.look(), LONGEST_PAUSE_MS)
    }
  }
}
