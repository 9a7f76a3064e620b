import type { EFileTypeKey } from './keys.ts'

/** The names of the icons for files and folders. The SVG file of each icon has the same name. */
export const ICON_NAMES = [
  'epub-mobi-azw3',
  'file-app',
  'file-batch-video',
  'file-code',
  'file-doc',
  'file-document-backup',
  'file-download-backup',
  'file-engineer',
  'file-excel',
  'file-folder',
  'file-html',
  'file-magnet',
  'file-microsoft-backup',
  'file-music-folder',
  'file-music',
  'file-pc-backup',
  'file-phone-backup',
  'file-pic',
  'file-ppt',
  'file-qq-backup',
  'file-save-to',
  'file-secret-folder-v2',
  'file-secret-folder',
  'file-secret',
  'file-theme',
  'file-torrent',
  'file-translate',
  'file-txt',
  'file-unknown',
  'file-video-large',
  'file-video',
  'file-wechat-backup',
  'file-xmind',
  'file-zip',
  'image-placeholder',
  'pdf',
  'shareFolder',
  'video-placeholder',
] as const
export type IconName = (typeof ICON_NAMES)[number]

/** Keys that are missing here take the icon of `others`. */
const ICON_MAP = {
  video: 'file-video',
  image: 'file-pic',
  folder: 'file-folder',
  doc: 'file-doc',
  music: 'file-music',
  pdf: 'pdf',
  ppt: 'file-ppt',
  app: 'file-app',
  themes: 'file-theme',
  torrent: 'file-torrent',
  txt: 'file-txt',
  xls: 'file-excel',
  zip: 'file-zip',
  others: 'file-unknown',
  captions: 'file-translate',
  backup: 'file-folder',
  ebook: 'epub-mobi-azw3',
  html: 'file-html',
  engineering: 'file-engineer',
  program: 'file-code',
  note: 'file-xmind',
} as const satisfies Partial<Record<EFileTypeKey, IconName>>

const iconByKey: Partial<Record<string, IconName>> = ICON_MAP

export function getIconNameOfType(key: string): IconName {
  return (Object.hasOwn(iconByKey, key) && iconByKey[key]) || ICON_MAP.others
}
