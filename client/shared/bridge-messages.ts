import type { BackupDirAnswer, CreateBackupDir, RemoveBackupDir } from './backup/commands.ts'
import type { EBackupType } from './backup/kinds.ts'
import type { BackupPreference } from './backup/preference.ts'
import type {
  ClickRecord,
  DeeplinkInfo,
  PushedMessage,
  ServerWorkerError,
  UserInfoRecord,
} from './bridge-records.ts'
import type { BrowseRequest } from './explorer.ts'
import type { FloatingLogRecord, FloatingTasksPayload } from './floating-tasks.ts'
import type { NoticeOpenRequest } from './notices/notification-payload.ts'
import type { PlayerMessage } from './player.ts'
import type { MonitorFields } from './tracking/monitor-record.ts'
import type { ShortcutOffer } from './tracking/system-stats.ts'
import type { TransferEvent } from './transfers/commands.ts'
import type { UpdaterStatus } from './updates.ts'
import type { UserPreference } from './user-preference.ts'
import type { EvokePayload, TabRequest, UploadRequest } from './window-commands.ts'

/** What the main process tells pages without being asked, and what windows relay to one another. */
export interface BridgeMessages {
  /** To an open window that gets new start data; the first is there when its page starts. */
  'browser:init': unknown
  'app:loginStatus:change': { readonly login: boolean; readonly uid: string }
  /** To the window itself and its children. */
  'biz:mainVisibilityChange': { readonly visibilityState: 'hide' | 'visible' }
  /** What the computer does: "suspend", "resume", "lock-screen" … */
  'device:monitor': { readonly status: string }
  'evokeApp:dispatch': EvokePayload
  'deeplink:dispatch': DeeplinkInfo
  /** Of the push channel. */
  'zelt:state:changed': 'connected' | 'disconnected'
  /** How long the service took to answer, in ms. */
  'zelt:ping:rtt': number
  'zelt:message:received': PushedMessage
  /** Time to ask for "perf.getSysStats". */
  'pryx:sys:stats': undefined
  /** The client's place among the drives was wanted or not any more, and what came of it. */
  'pryx:preference:set': MonitorFields
  /** Nothing on the user's desktop starts the client, and he is offered something that does. */
  'pryx:addShortcutModal:show': ShortcutOffer
  /** Time to ask for "sys.getServerWorkerPerformance". */
  'server-worker:reportPerf': undefined
  'server-worker:error': ServerWorkerError
  'quenta:click:record': ClickRecord
  /** To the main window only. */
  'transfer:event': TransferEvent
  'user:update': UserInfoRecord
  'user:preference:change': UserPreference
  'backup:preference:change': BackupPreference

  /** To the window of a player. */
  'player:message': PlayerMessage
  /** To the page of a view. */
  'dialog:open': OverlayPanel
  /** To the same page, and to that of its window. */
  'dialog:close': { readonly name: OverlayPanel['name'] }
  'modalSearch:openfile': FoundFile
  'modalSearch:enter': DriveSearch

  /** The picture in the corner of the screen has gone. */
  'activity:notify:close': null
  /** To a window that is kept ready: whether it is in sight. */
  'sys:window:seen': boolean
  'sys:highLoadStatus:change': boolean
  /** How many bytes each of "net:download" got since the last message. */
  'net:download:progress': Readonly<Record<string, number>>
  /** What opened each kind of link before the client offered itself for it. */
  'private:preference-log': {
    readonly schemes: readonly { readonly protocol: string; readonly value: string }[]
  }
  /** A letter for each program of others that downloads as well. */
  'private:softwareInstall-log': readonly string[]
  /** What opened torrents before; empty for nothing. */
  'private:torrent-log': string
  /** The copied text is another one than before; also told once at the start. */
  'clipboard:textChange': null
  /** To the in-app browser. */
  'explorer:open': BrowseRequest
  /** What the desktop or a command line asks for: files to upload, folders to back up. */
  'system:activate': {
    readonly options: Readonly<Record<string, unknown>>
    readonly values: readonly string[]
  }
  /** What brought the user here has changed. */
  'launch:source': { readonly source: 'pc_bt' | 'default' }
  'updater:update-state': UpdaterStatus
  'browser:openRemoteUrl': { readonly url: string; readonly width?: number; readonly height?: number }
  'browser:toTab': TabRequest
  'browser:openNotifyTask': NoticeOpenRequest
  'browser:startUpload': UploadRequest
  /** A text with a link to a share. */
  'browser:openShareListModal': string
  'browser:openBackupSniffingModal': { readonly clientType?: EBackupType; readonly source?: string }
  /** Other windows have the main window add and end backups; the answer names who asked. */
  'browser:createBackupDir': CreateBackupDir
  'browser:finishCreateBackupDir': BackupDirAnswer
  'browser:removeSpecialBackupDir': RemoveBackupDir
  'browser:finishRemoveSpecialBackupDir': BackupDirAnswer
  'browser:mainWindowShowMessage': {
    readonly type: 'error' | 'warning' | 'success'
    readonly msg: string
  }
  /** To the main window, from ball and list when they start: they have no tasks of their own. */
  'floating:getTasks': null
  'floating:sendTasksFromMain': FloatingTasksPayload
  /** From the ball to its list: files are held over it. */
  'floating:dragging': { readonly isDrop: boolean }
  /** From the list to its ball: pointer or files are over it. */
  'floating:show-change': boolean
  /** To the ball, which reports what happens in its menu. */
  'floating:log': FloatingLogRecord
}

export type BridgeChannel = keyof BridgeMessages

/** Panels that lie over a window's page, each with what its opener says. */
export interface OverlayPanels {
  search: {
    /** Typed already. */
    readonly searchValue?: string
    readonly placeholder?: string
    /** Searched for on the web as long as nothing is typed: the hot query behind the placeholder. */
    readonly defaultSearchValue?: string
    /** The web can be searched, too. */
    readonly sug_search?: boolean
    readonly hotqueryCount?: number
    /** "webview": over the address bar of the in-app browser, for the web alone. */
    readonly from?: 'webview'
  }
  bookmark: Readonly<Record<string, never>>
  history: Readonly<Record<string, never>>
}
export type OverlayPanel = {
  readonly [Name in keyof OverlayPanels]: { readonly name: Name; readonly props: OverlayPanels[Name] }
}[keyof OverlayPanels]

/** A record of the drive. */
export interface FoundFile {
  readonly fid: string
  /** Its folder is wanted, not the file. */
  readonly isWidthTask?: boolean
  readonly [field: string]: unknown
}

export interface DriveSearch {
  readonly searchValue: string
  /** What asked for it: "search_enter", "from_history" … */
  readonly from: string
}

/** One-way messages of pages. */
export interface PageMessages {
  /** A right click on the ball, in px of its page. */
  'floating:menu': { readonly x: number; readonly y: number }
  'player:message': PlayerMessage
  /** Links of the login window that open no window of the client. */
  'privacy-links': readonly string[]
  /** Of a page view, by its id. */
  [channel: `set-bounds-${number}`]: {
    readonly x?: number
    readonly y?: number
    readonly width?: number
    readonly height?: number
  }
}
