import { useVirtualizer } from '@tanstack/react-virtual'
import { clsx } from 'clsx'
import { useLayoutEffect, useMemo, useRef } from 'react'
import { useSelector } from '../../../store/index.ts'
import { selectBetween } from '../selection.ts'
import type { FileList } from '../use-file-list.ts'
import { EndLine } from './end-line.tsx'
import { ListBody } from './list-body.tsx'
import { Row } from './row.tsx'
import './table-view.css'
import { TableHeader } from './table-header.tsx'

const ROW_PX = 48
/** Rows that are drawn beyond both edges, so that a scroll finds them there. */
const SPARE_ROWS = 6

/** The list as rows with columns. */
export function TableView({ list }: { readonly list: FileList }) {
  const { description, control, state, rows, selection } = list
  const { rowHeight = ROW_PX, tableClass } = description
  const box = useRef<HTMLDivElement>(null)
  const marked = useMarkedRows()
  const keys = useMemo(() => rows.map(control.keyOf), [rows, control])
  const virtual = useVirtualizer({
    count: rows.length,
    getScrollElement: () => box.current,
    estimateSize: () => rowHeight,
    overscan: SPARE_ROWS,
  })
  useLayoutEffect(() => {
    control.reveal = index => virtual.scrollToIndex(index, { align: 'auto' })
  }, [control, virtual])

  const shown = virtual.getVirtualItems()
  return (
    <div className={clsx('list-table', tableClass)}>
      <TableHeader list={list} />
      <ListBody
        list={list}
        box={box}
        className="list-table-body"
        rowsIn={({ top, bottom }, kept) =>
          selectBetween(keys, Math.floor(top / rowHeight), Math.ceil(bottom / rowHeight) - 1, kept)
        }
      >
        {({ hovered, dropTarget }) => (
          <>
            <div className="list-rows" style={{ height: virtual.getTotalSize() }}>
              {shown.map(({ index, start }) => {
                const key = keys[index]!
                return (
                  <Row
                    key={key}
                    top={start}
                    record={rows[index]!}
                    control={control}
                    isSelected={selection.has(key)}
                    isHovered={hovered === key}
                    isDropTarget={dropTarget === key}
                    isFree={selection.size === 0}
                    isEditing={state.editingRowKey === key}
                    isMarked={marked.has(key)}
                  />
                )
              })}
            </div>
            <EndLine list={list} isInView={shown.at(-1)?.index === rows.length - 1} />
          </>
        )}
      </ListBody>
    </div>
  )
}

/** The file that the user asked for, and files that have just been received. */
export function useMarkedRows(): ReadonlySet<string> {
  const { fid } = useSelector(({ file }) => file.locationAnchorInfo)
  const { fids } = useSelector(({ file }) => file.receivingFileHoverShowInfo)
  return useMemo(() => new Set([fid, ...fids]), [fid, fids])
}
