/** The verb shown for the action of a recent record. */
const RECENT_ACTION_TEXTS: Readonly<Record<string, string>> = {
  VIEW_PIC: '查看',
  VIEW_FILE: '查看',
  PLAY: '播放',
  PLAY_AUDIO: '播放',
  UNZIP: '云解压',
  SAVE_TO: '云收藏',
  OFFLINE_DOWNLOAD: '离线下载',
  UPLOAD_FILE: '上传',
  UPLOAD_PIC: '上传',
  UPLOAD_VIDEO: '上传',
  DOC_CONVERT: '文件转换',
  DOC_CONVERT_PDF_TO_WORD: '文件转换',
  DOC_CONVERT_PDF_TO_EXCEL: '文件转换',
  DOC_CONVERT_PDF_TO_PPT: '文件转换',
  DOC_CONVERT_PDF_TO_TXT: '文件转换',
  DOC_CONVERT_PDF_TO_IMG: '文件转换',
  DOC_CONVERT_OFFICE_TO_PDF: '文件转换',
  DOC_CONVERT_WORD_TO_PDF: '文件转换',
  DOC_CONVERT_EXCEL_TO_PDF: '文件转换',
  DOC_CONVERT_PPT_TO_PDF: '文件转换',
  BACKUP: '备份',
  BACKUP_WX: '备份',
  BACKUP_QQ: '备份',
  PREVIEW_SOURCE: '预览',
  WENKU_SOURCE: '文库',
  SCAN_SOURCE: '扫描',
  RESUME_SOURCE: '简历',
  WENYIN_SOURCE: '文印',
  SAVE_SHARE: '转存',
  WEBVIEW_SAVE_AS: '转存',
  COLLEGE_SOURCE: '大学通',
  DOWNLOAD: '下载',
  TRANSFER_FILE: '发送',
  TRANSFER_FILE_TO_PC: '发送到电脑',
  TRANSFER_FILE_TO_PHONE: '发送',
}

export function getActionText(action: string): string | undefined {
  return Object.hasOwn(RECENT_ACTION_TEXTS, action) ? RECENT_ACTION_TEXTS[action] : undefined
}

/**
 * Names of devices, as users see them. The service's own names can also contain the app, such as "VEMLO" in
 * "VEMLO_ANDROID".
 */
const FILE_SOURCE_DEVICE_NAMES: Readonly<Record<string, string>> = {
  ANDROID: 'Android',
  IPHONE: 'iPhone',
  PC: 'PC',
  TV: 'TV',
  VEMLO_ANDROID: 'Android',
  VEMLO_IPHONE: 'iPhone',
  VEMLO_IPAD: 'iPad',
  VEMLO_PC: 'PC',
  VEMLOSCAN_ANDROID: 'Android',
  VEMLOSCAN_IPHONE: 'iPhone',
}

export function getSourceDeviceName(source: string): string | undefined {
  return Object.hasOwn(FILE_SOURCE_DEVICE_NAMES, source) ? FILE_SOURCE_DEVICE_NAMES[source] : undefined
}

export function isPcSource(source: string): boolean {
  return getSourceDeviceName(source) === 'PC'
}

/** Classes of video length, in seconds. Both bounds are included. The last class has no `max`. */
export const DURATION_TAGS: Readonly<Record<string, { min: number; max?: number }>> = {
  durationTag_1: { min: 0, max: 359 },
  durationTag_2: { min: 360, max: 659 },
  durationTag_3: { min: 660, max: 1859 },
  durationTag_4: { min: 1860, max: 3599 },
  durationTag_5: { min: 3600 },
}

export const CATEGORY_FILTER_LIST = [
  { name: '全部', key: 'all' },
  { name: '视频', key: 'video' },
  { name: '文档', key: 'doc' },
  { name: '图片', key: 'image' },
  { name: '压缩包', key: 'zip' },
  { name: '音频', key: 'music' },
] as const
