import type { DriveFile } from '../../api/drive-file.ts'

export interface PreviewRequest {
  readonly record: DriveFile
  /** The viewer can go from the opened file to the next or previous file in this list. */
  readonly list?: readonly DriveFile[]
  /** Whether to tell analytics that the user has opened the file; true by default. */
  readonly needLog?: boolean
  /** Whether a message appears if the window has no viewer for the file; true by default. */
  readonly showToast?: boolean
  /** Where the file was opened: "backup_tab", "cloud_tab" … */
  readonly fileListSource?: string
  readonly source?: string
  /** The operations that the viewer offers for the file. */
  readonly method?: { readonly [name in 'share' | 'delete' | 'download']?: Action | undefined }
  readonly otherParams?: {
    readonly parentDirFid?: string
    readonly sort?: string
    readonly showDelete?: boolean
    readonly showDownload?: boolean
    readonly showShareButton?: boolean
  }
  readonly [further: string]: unknown
}

/** The properties of a component that shows a file in this window, such as the image viewer. */
export interface PreviewerProps extends PreviewRequest {
  readonly close: () => void
}

type Action = (...args: any[]) => any

/**
 * What users can do with files of the drive. The screens of a window provide these actions, and the window offers only
 * those that were provided.
 */
interface FileActions {
  openPreview(request: PreviewRequest): void
  confirmAndDeleteFiles: Action
  downloadSelectedFiles: Action
  requestCreateShare: Action
}

let provided: Partial<FileActions> = {}

/** Screens call this to add their actions, since the store can't import them. */
export function provideFileActions(actions: Partial<FileActions>): void {
  provided = { ...provided, ...actions }
}

export const fileActions = (): Partial<FileActions> => provided
