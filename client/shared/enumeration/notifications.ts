/** Kind of a desktop notice. */
export const NotificationType = {
  uploadFinish: 'uploadFinish',
  uploadError: 'uploadError',
  uploadSizeLimit: 'uploadSizeLimit',
  downloadFinish: 'downloadFinish',
  downloadError: 'downloadError',
  backupFinish: 'backupFinish',
  backupError: 'backupError',
  officeError: 'officeError',
  downloadOfflineError: 'downloadOfflineError',
  downloadOfflineFinish: 'downloadOfflineFinish',
  unzipFinish: 'unzipFinish',
  unzipError: 'unzipError',
  /** The user has copied a link to files that another user shares. */
  clipboard: 'clipboard',
  /**
   * Reminds the user of a saved series of videos. This notice appears when the user hasn't used the client for some
   * time.
   */
  inactiveTransfer: 'inactiveTransfer',
  speedupDownloadFinish: 'speedupDownloadFinish',
  speedupDownloadError: 'speedupDownloadError',
  /** Folders were found that could be backed up. */
  backupSniffer: 'backupSniffer',
  speedupDownloadHasPrivilege: 'speedupDownloadHasPrivilege',
  speedupDownloadEndPrivilege: 'speedupDownloadEndPrivilege',
  cloudFinish: 'cloudFinish',
  cloudError: 'cloudError',
  /** Another device of the user has sent files. */
  receivingFile: 'receivingFile',
} as const
export type NotificationType = (typeof NotificationType)[keyof typeof NotificationType]

/**
 * The notice window has three sizes: `single` for a notice about one thing, `multiple` for a notice with a list, and
 * `general` for all others.
 */
export const NotificationWindowSizeType = {
  general: 'general',
  single: 'single',
  multiple: 'multiple',
} as const
export type NotificationWindowSizeType =
  (typeof NotificationWindowSizeType)[keyof typeof NotificationWindowSizeType]
