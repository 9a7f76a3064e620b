/** State of a transfer task. The numbers are stored in the databases of transfers and of backups. */
export const ETaskStatus = {
  NEW: 0,
  INIT: 1,
  READY: 2,
  RUNNING: 3,
  PAUSE: 4,
  CANCEL: 5,
  FINISH: 6,
  ERROR: -1,
} as const
export type ETaskStatus = (typeof ETaskStatus)[keyof typeof ETaskStatus]

export const ETaskType = {
  UPLOAD: 0,
  DOWNLOAD: 1,
  OFFLINE: 2,
  BACKUP: 3,
  UNZIP: 4,
  OFFLINE2: 5,
  CLOUD: 6,
  SPEEDUP_DOWNLOAD: 7,
  NULL: -1,
} as const
export type ETaskType = (typeof ETaskType)[keyof typeof ETaskType]

export const ETaskNodeType = { DIR: 0, FILE: 1, FOLDER: 2, UNZIP: 3, NULL: -1 } as const
export type ETaskNodeType = (typeof ETaskNodeType)[keyof typeof ETaskNodeType]

/** `status` of an asynchronous task of the drive service; polling ends at `finish` or `fail`. */
export const EServerTaskStatus = { todo: 0, running: 1, finish: 2, fail: 3, pause: 4 } as const
export type EServerTaskStatus = (typeof EServerTaskStatus)[keyof typeof EServerTaskStatus]

/** What the service does if the user saves a link to the drive while a task for the same link already exists. */
export const ETaskConflictMode = { Reuse: 0, Throw: 1, OnlyReuseOfflineTask: 4 } as const
export type ETaskConflictMode = (typeof ETaskConflictMode)[keyof typeof ETaskConflictMode]

/** How the client got a link or torrent that the user wants to save. */
export const AppSource = {
  /** The user has opened a torrent file that is stored in the drive. */
  INSIDE_BT: 0,
  /** The user has clicked a link in another browser, which passed the link to the client. */
  OUTSIDE_BROWSER_LINK: 1,
  INSIDE_BROWSER_LINK: 2,
  OUTSIDE_CLIPBOARD: 3,
  /** Local torrents picked for a new torrent task. */
  INSIDE_BT_OFFLINE: 4,
  /** A link that the user has typed into the dialog for new links. */
  INSIDE_LINK_OFFLINE: 5,
  /** A local torrent opened with the client. */
  PC_LOCAL: 6,
} as const
export type AppSource = (typeof AppSource)[keyof typeof AppSource]

/** Source key and description that analytics get for each `AppSource`. */
export const APP_SOURCE_REPORTS: Readonly<Record<AppSource, { key: string; description: string }>> = {
  [AppSource.INSIDE_BT]: { key: 'clouddrive_bt', description: '打开网盘内的BT文件' },
  [AppSource.OUTSIDE_BROWSER_LINK]: { key: 'third_browser_click', description: '三方浏览器链接点击' },
  [AppSource.INSIDE_BROWSER_LINK]: { key: 'webview_click', description: '内部浏览器链接点击' },
  [AppSource.OUTSIDE_CLIPBOARD]: { key: 'clipbroad_new', description: '系统剪贴板监控' },
  [AppSource.INSIDE_BT_OFFLINE]: { key: 'clouddrive_bt_offline', description: '新建BT任务' },
  [AppSource.INSIDE_LINK_OFFLINE]: { key: 'clouddrive_offline', description: '新建链接任务' },
  [AppSource.PC_LOCAL]: { key: 'pc_local', description: '电脑本地种子文件' },
}
