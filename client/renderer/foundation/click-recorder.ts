import { NotificationType } from '#shared/enumeration.ts'
import { formatTimestamp } from '#shared/formats/times.ts'
import { throttle } from '#shared/throttle.ts'
import { getIconPicture } from '../icons/pictures.ts'
import { getStorage, setStorage } from './local-storage.ts'

const CLICK_RECORD = 'CLICK_RECORD'
const INACTIVE_NOTICE = 'INACTIVE_NOTICE'
const HOUR = 3_600_000
const NOTICES_A_DAY = 2

interface Click {
  /** Event id of the click; "first_visit_app" if the user hasn't clicked anything yet. */
  arg1: string
  /** Path of the page. */
  from: string
}

interface SavedSeries {
  series_id: string
  title: string
  series_cover_url?: string
  series_cnt: number
  update_time: number
}

interface InactiveNotice {
  /**
   * How many desktop notifications were shown in a day, and when the last one was. Only the latest day with a
   * notification is kept.
   */
  dateInfoMap: Record<string, { count: number; lastTime: number }>
  /**
   * The ids of the video series that appeared in desktop notifications since the user's last click. If possible, the
   * next notification is about another series.
   */
  usedList: string[]
  noticeTime: number
}

interface ClickRecorderServices {
  /** Loads the collections of videos ("series") that the user has saved. The one that changed last comes first. */
  fetchRecentSeriesList(query: {
    source: string
    page: number
    sort: string
    size: number
  }): Promise<{ data: { series_list?: readonly SavedSeries[] } }>
  showDesktopNotification(notice: {
    type: NotificationType
    content: string
    icon: string
    image: string
    description: string
    logParams: Record<string, unknown>
    bizParams: Record<string, unknown>
  }): void
}

/** Remembers when the user was last active. After some days without the user, shows a notice about saved videos. */
export const ClickRecorder = {
  /** Stores the user's last click, at most once in 10 s. */
  record: throttle((click: Click) => {
    setStorage(CLICK_RECORD, { ...click, time: Date.now() }, true)
  }, 10_000),

  /**
   * Call this after each sign-in. If the user hasn't used the client for some days, a desktop notification reminds them
   * of videos that they have saved.
   */
  async restore(services: ClickRecorderServices, now = Date.now()): Promise<void> {
    const click = getStorage<Click & { time: number }>(CLICK_RECORD, true)
    if (!click) {
      ClickRecorder.record({ arg1: 'first_visit_app', from: location.pathname })
      return
    }
    const away = now - click.time
    if (away <= 72 * HOUR || away > 192 * HOUR) return

    const stored = getStorage<InactiveNotice>(INACTIVE_NOTICE, true)
    const used = stored && click.time <= stored.noticeTime ? stored.usedList : []
    const day = formatTimestamp(now, 'YYYY-MM-DD')
    const today = stored?.dateInfoMap?.[day] ?? { count: 0, lastTime: 0 }
    if (today.count >= NOTICES_A_DAY || now - today.lastTime <= HOUR) return

    const list = await recentSeries(services)
    const fresh = list.find(series => !used.includes(series.series_id))
    const series = fresh ?? list[0]
    if (!series) return
    services.showDesktopNotification(noticeOf(series))
    const notice: InactiveNotice = {
      dateInfoMap: { [day]: { count: today.count + 1, lastTime: now } },
      usedList: [...(fresh ? used : []), series.series_id],
      noticeTime: now,
    }
    setStorage(INACTIVE_NOTICE, notice, true)
  },
}

async function recentSeries({
  fetchRecentSeriesList,
}: ClickRecorderServices): Promise<readonly SavedSeries[]> {
  try {
    const query = { source: 'save_as', page: 1, sort: 'updated_at:desc', size: 5 }
    return (await fetchRecentSeriesList(query)).data.series_list ?? []
  } catch (error) {
    console.error('[ClickRecorder]fetchRecentSeriesList error:', error)
    return []
  }
}

function noticeOf(series: SavedSeries) {
  const { series_id, title } = series
  return {
    type: NotificationType.inactiveTransfer,
    content: title,
    icon: getIconPicture('file-folder'),
    image: series.series_cover_url ?? '',
    description: `合辑·${series.series_cnt}个  ${formatTimestamp(series.update_time, 'YYYY-MM-DD')}`,
    logParams: { file_id: series_id, nodename: title, suffix: `dir:${title}` },
    bizParams: { localTaskId: series_id },
  }
}
