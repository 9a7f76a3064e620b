export interface PageTrackConfig {
  /** Name of the page in the analytics record that is sent when the user opens the page. */
  readonly page: string
  /** The second part of the tracking code "a.b.c.d" in analytics records. It stands for the page. */
  readonly b: string
}

/** Names of pages in analytics. Keys in small letters stand for lists of the drive. */
export const PAGE_NAMES = {
  HOME: { page: 'page_clouddrive_desktop', b: 'desktop_renderer' },
  LOGIN: { page: 'page_clouddrive_weblogin', b: 'weblogin' },
  VIDEO_DETAIL: { page: 'page_clouddrive_webvideodetail', b: 'webvideodetail' },
  all: { page: 'page_clouddrive_weballfile', b: 'weballfile' },
  fast: { page: 'page_clouddrive_transferfile', b: 'transferfile' },
  recycle: { page: 'page_clouddrive_recycle', b: 'recycle' },
  save: { page: 'page_clouddrive_sharefile_save', b: 'sharefile_save' },
  img: { page: 'page_clouddrive_webimgfile', b: 'webimgfile' },
  video: { page: 'page_clouddrive_webvideofile', b: 'webvideofile' },
  doc: { page: 'page_clouddrive_webdocfile', b: 'webdocfile' },
  music: { page: 'page_clouddrive_audiofile', b: 'webaudiofile' },
  bt: { page: 'page_clouddrive_webbtfile', b: 'webbtfile' },
  myshare: { page: 'page_clouddrive_share', b: 'share' },
  search: { page: 'page_clouddrive_search_result', b: 'search_result' },
  recent: { page: 'page_clouddrive_recently', b: 'recently' },
  recent_sublist: { page: 'page_clouddrive_recently', b: 'webrecentsub' },
  share: { page: 'page_clouddrive_websharedetail', b: 'websharedetail' },
  upload: { page: 'page_clouddrive_pcupload', b: 'pcupload' },
  download: { page: 'page_clouddrive_pcdownload', b: 'pcdownload' },
  cloud: { page: 'page_clouddrive_pcdrivesave', b: 'pcdrivesave' },
  complete: { page: 'page_clouddrive_pcfinishload', b: 'pcfinishload' },
  file_transfer: { page: 'page_clouddrive_mutual_transport_home', b: 'pctransfer' },
  BACKUP: { page: 'page_clouddrive_webfolderupdate', b: 'webfolderupdate' },
  BACKUP_DIR: { page: 'page_clouddrive_webfolderupdate2', b: 'webfolderupdate2' },
  SETUP_PAGE: { page: 'page_clouddrive_sepup', b: 'weballfile' },
  NOTIFICATION: { page: 'page_clouddrive_notice', b: 'notice' },
  NOTICE_BALL: { page: 'page_clouddrive_noticeball', b: 'noticeball' },
} as const satisfies Readonly<Record<string, PageTrackConfig>>
