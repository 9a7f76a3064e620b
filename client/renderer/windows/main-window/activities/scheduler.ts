import type { ActivityItem } from '#shared/activities.ts'

const MINUTE_MS = 60_000
/** Between one notice's end and the next one. */
const INTERVAL_MS = 300_000
const USUAL_WAIT_MINUTES = 60
/** The longest that a timer can count; what comes later comes in another window. */
const LONGEST_MS = 2 ** 31 - 1

interface SchedulerParts {
  /** How often this user has seen it. */
  showCount(key: string): number
  /** A part of a reward is meant for those who can have it. */
  mayShow(activity: ActivityItem): boolean
  /** False when there is nothing to show of it. */
  show(activity: ActivityItem): Promise<boolean>
}

/** Shows activities in the corner of the screen, one after the other and not too often. */
export class ActivityNoticeScheduler {
  private readonly parts: SchedulerParts
  /** Those that are still to come. */
  private coming: readonly ActivityItem[] = []
  private timer: ReturnType<typeof setTimeout> | undefined
  private dueAt = 0
  private isShowing = false

  constructor(parts: SchedulerParts) {
    this.parts = parts
  }

  sendActivityNotify(list: readonly ActivityItem[]): void {
    const firstTime = list.map(({ first_time }) => first_time).find(Boolean)
    const minutes = Number(firstTime) || USUAL_WAIT_MINUTES
    this.coming = list.filter(({ activity_key, max_frequency }) => {
      const most = Number(max_frequency)
      return !max_frequency || Number.isNaN(most) || most === 0 || this.parts.showCount(activity_key) < most
    })
    this.dueAt = Date.now() + minutes * MINUTE_MS
    this.wait(minutes * MINUTE_MS)
  }

  /** Another notice is shown: two in a row are too many. */
  noticeRenewal(): void {
    if (this.isShowing || this.coming.length === 0) return
    if (this.dueAt - Date.now() >= MINUTE_MS) return
    this.dueAt = Date.now() + INTERVAL_MS
    this.wait(INTERVAL_MS)
  }

  /** The time it was due at stays: whatever notice comes next pushes the following activity back. */
  closeSendNextNotice(): void {
    if (!this.isShowing) return
    this.isShowing = false
    this.wait(INTERVAL_MS)
  }

  private wait(ms: number): void {
    clearTimeout(this.timer)
    if (this.coming.length > 0 && ms <= LONGEST_MS) this.timer = setTimeout(() => void this.showNext(), ms)
  }

  /** Those that can't be shown now make room for the next. */
  private async showNext(): Promise<void> {
    this.isShowing = true
    for (const activity of this.coming) {
      if (!this.parts.mayShow(activity)) continue
      this.coming = this.coming.slice(this.coming.indexOf(activity) + 1)
      if (await this.parts.show(activity)) return
    }
    this.isShowing = false
  }
}
