import { clsx } from 'clsx'
import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { EFileAction } from '#shared/enumeration.ts'
import { EFileTypeKey } from '#shared/file-types/keys.ts'
import { getFileTypeKey } from '#shared/file-types/type-key.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import { shell } from '#shell/page'
import type { DriveFile } from '../../api/drive-file.ts'
import { toast } from '../../foundation/toast.ts'
import { dispatch } from '../../store/index.ts'
import { canShare } from '../../store/lists/file-kinds.ts'
import { useFileRules } from '../../store/lists/use-file-rules.ts'
import type { PreviewerProps } from '../capability.ts'
import './image-viewer.css'
import { ImgLightBox } from './light-box.tsx'
import { PictureLoads } from './picture-loads.ts'
import {
  MAX_SCALE,
  MIN_SCALE,
  type PictureView,
  START_VIEW,
  turnLeft,
  ZOOM_STEP,
  zoom,
} from './picture-view.ts'
import { fetchPreviewRecords, forgetPreviewRecord, getPreviewRecord } from './preview-records.ts'
import { ToolIcon } from './tool-icon.tsx'

/** White under its ground. */
const DIMMED = '#383838'

/** After the message that the last picture was deleted. */
const NOTHING_LEFT_MS = 2000

type Direction = 'before' | 'after'

const click = (name: string) => appQuenta.click(name, { c: 'function', d: 'imgpreview' })
const isImage = (file: DriveFile) => getFileTypeKey(file) === EFileTypeKey.IMAGE
const addressOf = (fid: string) => {
  const link = getPreviewRecord(fid)?.preview_url
  return link && shell.pictureUrl(link)
}

/** Covers the window with one picture of a list at a time. */
export function ImageViewer({
  record,
  list = [],
  method = {},
  otherParams = {},
  fileListSource = 'other',
  close,
}: PreviewerProps) {
  const [files, setFiles] = useState(() => (list.some(({ fid }) => fid === record.fid) ? list : [record]))
  const [shown, setShown] = useState<{ readonly file: DriveFile; readonly address?: string }>({
    file: record,
  })
  const [view, setView] = useState(START_VIEW)
  const [loads] = useState(() => new PictureLoads())
  useFileRules()
  const root = useRef<HTMLDivElement>(null)
  /** None once it is closed: by then another viewer may be open, which has the same `close`. */
  const latest = useRef<DriveFile | undefined>(record)
  const { file, address } = shown
  const hasOthers = files.some(other => other.fid !== file.fid && isImage(other))

  async function show(next: DriveFile, direction: Direction): Promise<void> {
    latest.current = next
    setView(START_VIEW)
    loads.makeWay(addressOf(next.fid))
    setShown({ file: next, address: addressOf(next.fid) })
    if (!addressOf(next.fid)) {
      try {
        addNeighbours(await fetchPreviewRecords(next, direction, otherParams))
      } catch (error) {
        console.warn('[ImageViewer]', error)
      }
      if (latest.current !== next) return
      if (!addressOf(next.fid)) return onFailed(next)
      setShown({ file: next, address: addressOf(next.fid) })
    }
    dispatch.file.reportUserAct({ source: EFileAction.VIEW_PIC, targets: [next.fid] })
  }

  /** A folder goes on behind the rows that its list has loaded. */
  function addNeighbours(found: readonly DriveFile[]) {
    const { parentDirFid } = otherParams
    if (!parentDirFid || record.pdir_fid !== parentDirFid) return
    setFiles(before => {
      const known = new Set(before.map(({ fid }) => fid))
      const further = found.filter(({ fid }) => !known.has(fid))
      return further.length ? [...before, ...further] : before
    })
  }

  function neighbour(direction: Direction): DriveFile | undefined {
    const index = files.findIndex(({ fid }) => fid === file.fid)
    return direction === 'before'
      ? files.slice(0, index).findLast(isImage)
      : files.slice(index + 1).find(isImage)
  }

  function go(direction: Direction) {
    const next = neighbour(direction)
    if (next) void show(next, direction)
    else toast.error(direction === 'before' ? '当前已是第一张图片' : '当前已是最后一张图片')
    click(direction === 'before' ? 'img_forward' : 'img_backward')
  }

  function quit() {
    click('img_quit')
    close()
  }

  function onFailed({ fid } = file) {
    toast.error('预览图片加载失败')
    forgetPreviewRecord(fid)
    quit()
  }

  function onShown() {
    const images = files.filter(isImage)
    const index = images.findIndex(({ fid }) => fid === file.fid)
    if (index >= 0)
      loads.loadAround(
        images.map(({ fid }) => addressOf(fid)),
        index,
      )
  }

  async function remove() {
    const outcome = await method.delete?.([file.fid], { name: file.file_name })
    root.current?.focus()
    if (outcome !== 'deleted') return
    const next = neighbour('after') ?? neighbour('before')
    setFiles(before => before.filter(({ fid }) => fid !== file.fid))
    forgetPreviewRecord(file.fid)
    // The user has gone on while the service was busy.
    if (latest.current !== file) return
    if (next) return show(next, 'after')
    click('img_del')
    close()
    setTimeout(() => toast.success('当前没有图片了'), NOTHING_LEFT_MS)
  }

  function rotate() {
    click('img_roating')
    const picture = root.current?.querySelector<HTMLElement>('.real-img')
    const room = picture?.parentElement
    if (!picture || !room) return
    const size = { x: picture.offsetWidth, y: picture.offsetHeight }
    setView(before => turnLeft(before, size, { x: room.clientWidth, y: room.clientHeight }))
  }

  function zoomBy(share: number, name: string) {
    click(name)
    if (address) setView(before => zoom(before, share))
  }

  function onKeyDown(event: KeyboardEvent) {
    // The list below has keys of its own.
    event.stopPropagation()
    if (event.key === 'ArrowLeft') go('before')
    else if (event.key === 'ArrowRight') go('after')
    else if (event.key === 'Escape') quit()
  }

  const open = useEffectEvent(() => void show(record, 'after'))
  useEffect(() => {
    appQuenta.exposure('img_preview', { c: 'function', d: 'imgpreview' })
    const before = document.activeElement
    const endColor = shell.colorEdge(DIMMED)
    root.current?.focus()
    open()
    return () => {
      latest.current = undefined
      loads.dispose()
      endColor()
      if (before instanceof HTMLElement) before.focus({ preventScroll: true })
    }
  }, [loads])

  return createPortal(
    <div
      ref={root}
      role="dialog"
      aria-modal="true"
      className="image-viewer"
      tabIndex={-1}
      onKeyDown={onKeyDown}
    >
      <ImgLightBox
        key={file.fid}
        file={file}
        address={address}
        isReady={address !== undefined && loads.has(address)}
        source={fileListSource}
        view={view}
        onView={setView}
        onShown={onShown}
        onFailed={() => onFailed()}
      />
      <div className="viewer-cus">
        <button type="button" className="close" title="关闭" onClick={quit}>
          <ToolIcon name="close" />
        </button>
        {hasOthers && (
          <>
            <button type="button" className="prev" title="上一张" onClick={() => go('before')}>
              <ToolIcon name="prev" />
            </button>
            <button type="button" className="next" title="下一张" onClick={() => go('after')}>
              <ToolIcon name="next" />
            </button>
          </>
        )}
        <div className="viewer-toolbar-cus">
          <Tool
            name="zoom-out"
            title="缩小"
            isOff={isAt(view, MIN_SCALE)}
            onClick={() => zoomBy(-ZOOM_STEP, 'img_zoomout')}
          />
          <Tool
            name="zoom-in"
            title="放大"
            isOff={isAt(view, MAX_SCALE)}
            onClick={() => zoomBy(ZOOM_STEP, 'img_zoomin')}
          />
          <Tool name="rotate-left" title="旋转" onClick={rotate} />
          {method.share && otherParams.showShareButton !== false && canShare([file]) && (
            <Tool
              name="share"
              title="分享"
              onClick={() => {
                click('function_share')
                method.share!([file])
              }}
            />
          )}
          {method.download && otherParams.showDownload !== false && (
            <Tool
              name="down"
              title="下载"
              onClick={() => {
                click('img_download')
                method.download!([file])
              }}
            />
          )}
          {method.delete && otherParams.showDelete !== false && (
            <Tool name="delete" title="删除" onClick={remove} />
          )}
        </div>
      </div>
    </div>,
    document.body,
  )
}

const isAt = ({ scale }: PictureView, limit: number) => scale === limit

interface ToolProps {
  readonly name: string
  readonly title: string
  /** At its limit. */
  readonly isOff?: boolean
  readonly onClick: () => void
}

function Tool({ name, title, isOff = false, onClick }: ToolProps) {
  return (
    <button
      type="button"
      title={title}
      className={clsx('toolbar-item', `${name}-icon`, isOff && 'zoom-disabled')}
      onClick={onClick}
    >
      <ToolIcon name={name} />
    </button>
  )
}
