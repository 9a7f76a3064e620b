import { UPDATE_STATUS } from '#shared/enumeration.ts'
import type { Logger } from '#shared/logger.ts'
import type { QuentaSdk } from '#shared/tracking/quenta-sdk.ts'
import type { UpdaterStatus } from '#shared/updates.ts'
import type { GenericUpdater } from './generic-updater.ts'

const HOUR_MS = 3_600_000
const WEAK = { not_product_log: 1 }
/** From here a check may begin; a version that is on its way, or waits for the restart, needs none. */
const IDLE: readonly UPDATE_STATUS[] = [
  UPDATE_STATUS.NULL,
  UPDATE_STATUS.UPDATE_NOT_AVAILABLE,
  UPDATE_STATUS.ERROR,
]

export interface AppUpdaterParts {
  readonly updater: Pick<GenericUpdater, 'check' | 'install'>
  tell(status: UpdaterStatus): void
  /** Ends the client, and brings it back in its newest version. */
  restart(): Promise<void>
  readonly quenta: Pick<QuentaSdk, 'event'>
  readonly log: Logger
}

/** Looks for a newer version once an hour, or when a window asks, and fetches what it finds. */
export class AppUpdater {
  updaterStatus: UpdaterStatus = { status: UPDATE_STATUS.NULL }
  private readonly parts: AppUpdaterParts
  private timer: NodeJS.Timeout | undefined

  constructor(parts: AppUpdaterParts) {
    this.parts = parts
  }

  /** There is one loop, however often a page that loads anew asks for it. */
  init(): void {
    if (!this.timer) this.startingCheckUpdate()
  }

  tryCheckUpdates(): void {
    if (this.timer) this.startingCheckUpdate()
  }

  async quitAndInstall(): Promise<void> {
    if (this.updaterStatus.status === UPDATE_STATUS.FINISHED) await this.parts.restart()
  }

  stop(): void {
    clearTimeout(this.timer)
  }

  private startingCheckUpdate(): void {
    clearTimeout(this.timer)
    this.timer = setTimeout(() => this.startingCheckUpdate(), HOUR_MS)
    this.timer.unref()
    if (IDLE.includes(this.updaterStatus.status)) void this.checkAndDownloadUpdate()
  }

  private async checkAndDownloadUpdate(): Promise<void> {
    const { updater, log, quenta } = this.parts
    this.setStatus({ status: UPDATE_STATUS.LOADING })
    try {
      const release = await updater.check()
      if (!release) {
        this.setStatus({ status: UPDATE_STATUS.UPDATE_NOT_AVAILABLE })
        this.track('updater_check_success')
        return
      }
      const { version, releaseNotes } = release
      const updateInfo = { version, ...(releaseNotes && { releaseNotes }) }
      this.setStatus({ status: UPDATE_STATUS.UPDATE_AVAILABLE, updateInfo })
      let told = -1
      await updater.install(release, percent => {
        if (Math.floor(percent) === told) return
        told = Math.floor(percent)
        this.setStatus({ status: UPDATE_STATUS.DOWNLOAD_PROGRESS, updateInfo, progressInfo: { percent } })
      })
      this.setStatus({ status: UPDATE_STATUS.FINISHED, updateInfo })
      this.track('updater_check_success')
    } catch (error: any) {
      log.warn('[appUpdater]', error)
      const { updateInfo } = this.updaterStatus
      this.setStatus({ status: UPDATE_STATUS.ERROR, ...(updateInfo && { updateInfo }) })
      quenta.event('updater_check_fail', { ...WEAK, fail_reason: error?.code ?? error?.message ?? 'NULL' })
    }
  }

  private setStatus(next: UpdaterStatus): void {
    const isNews = next.status !== this.updaterStatus.status
    this.updaterStatus = next
    if (isNews) {
      this.parts.log.log('[appUpdater]', next.status, next.updateInfo?.version ?? '')
      this.track('updater_status_change')
    }
    this.parts.tell(next)
  }

  private track(name: string): void {
    const { status } = this.updaterStatus
    this.parts.quenta.event(name, { ...WEAK, status, is_windows: false, support_win_updater: false })
  }
}
