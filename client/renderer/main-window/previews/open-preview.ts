import { EPreviewWay } from '#shared/enumeration.ts'
import { EFileTypeKey } from '#shared/file-types/keys.ts'
import { getFileTypeKey } from '#shared/file-types/type-key.ts'
import { trackFileListView } from '#shared/tracking/index.ts'
import type { DriveFile } from '../../api/drive-file.ts'
import { toast } from '../../foundation/toast.ts'
import { uiActionBus } from '../../store/buses.ts'
import { type PreviewRequest, provideFileActions } from '../../store/lists/file-actions.ts'
import { canOpenFile, isDocument, isFolder, isRichTextPreview } from '../../store/lists/file-kinds.ts'
import { contributed } from '../capability.ts'

export const EPreviewHostType = {
  VIDEO: 'video',
  IMAGE: 'image',
  DOC: 'doc',
  MUSIC: 'music',
  TORRENT: 'torrent',
  ZIP: 'zip',
  RICHTEXT: 'richtext',
} as const
export type EPreviewHostType = (typeof EPreviewHostType)[keyof typeof EPreviewHostType]

/** Pictures are shown by the window itself, other kinds by the capabilities that it has. */
function isHosted(kind: EPreviewHostType | null): kind is EPreviewHostType {
  return kind === EPreviewHostType.IMAGE || (kind !== null && Object.hasOwn(contributed('previewers'), kind))
}

const ready = new Set<EPreviewHostType>()
/** Requests that came before their host was mounted. */
let waiting: (readonly [EPreviewHostType, PreviewRequest])[] = []

/** Which host shows a file; null when none can. */
export function previewKindOf(record: DriveFile): EPreviewHostType | null {
  if (!canOpenFile(record)) return null
  if (isRichTextPreview(record)) return EPreviewHostType.RICHTEXT
  if (record.preview_way === EPreviewWay.imageBit) return EPreviewHostType.IMAGE
  if (record.preview_way === EPreviewWay.docPdf || isDocument(record)) return EPreviewHostType.DOC
  switch (getFileTypeKey(record)) {
    case EFileTypeKey.TORRENT:
      return EPreviewHostType.TORRENT
    case EFileTypeKey.DOC:
      return EPreviewHostType.DOC
    case EFileTypeKey.IMAGE:
      return EPreviewHostType.IMAGE
    case EFileTypeKey.MUSIC:
      return EPreviewHostType.MUSIC
    case EFileTypeKey.VIDEO:
      return EPreviewHostType.VIDEO
    case EFileTypeKey.ZIP:
      return EPreviewHostType.ZIP
    default:
      return null
  }
}

/** Files of other kinds can only be found or downloaded. */
export function canPreview(record: DriveFile): boolean {
  return isHosted(previewKindOf(record)) && !isFolder(record)
}

export function openPreview(request: PreviewRequest): void {
  const { record, showToast = true, needLog, fileListSource = '' } = request
  const kind = previewKindOf(record)
  if (!isHosted(kind)) {
    if (showToast) toast.error('暂不支持在线预览，我们会持续优化，敬请期待')
  } else if (ready.has(kind)) uiActionBus.emit(`${kind}_preview`, request)
  else waiting.push([kind, request])
  if (needLog) trackFileListView(record, { filelist_source: fileListSource })
}

/** A host takes the requests of its kind, also those that have waited for it. Returns what ends that. */
export function registerPreviewer(
  kind: EPreviewHostType,
  onPreview: (request: PreviewRequest) => void,
): () => void {
  uiActionBus.on(`${kind}_preview`, onPreview)
  ready.add(kind)
  const due = waiting.filter(([waitingKind]) => waitingKind === kind)
  waiting = waiting.filter(([waitingKind]) => waitingKind !== kind)
  for (const [, request] of due) onPreview(request)
  return () => {
    uiActionBus.off(`${kind}_preview`, onPreview)
    ready.delete(kind)
  }
}

provideFileActions({ openPreview })
