import { Fragment } from 'react'
import { indexAddBackup } from '#shared/backup/trackers.ts'
import { OperationPopover } from '../../../controls/menus/operation-popover.tsx'
import { Glyph } from '../../../pictures/glyph.tsx'
import type { AddEntry } from './add-entries.ts'
import './upload-drawer.css'

interface UploadDrawerProps {
  readonly entries: readonly AddEntry[]
  /** Closes the popover that holds the drawer. */
  readonly handleClose: () => void
}

export function UploadDrawer({ entries, handleClose }: UploadDrawerProps) {
  return (
    <div className="upload-drawer-box">
      {entries.map(entry => (
        <Fragment key={entry.key}>
          {entry.items ? (
            <OperationPopover
              placement="leftBottom"
              offset={[-4, 10]}
              items={entry.items}
              onOpenChange={open => open && indexAddBackup.addBackupBoardExposure('down')}
            >
              <div className="subprojects-box">
                <EntryContent entry={entry} />
              </div>
            </OperationPopover>
          ) : (
            <button
              type="button"
              className="subprojects-box"
              onClick={() => {
                handleClose()
                entry.run?.()
              }}
            >
              <EntryContent entry={entry} />
            </button>
          )}
          {entry.key === 'uploadFile' && <div className="line" />}
        </Fragment>
      ))}
    </div>
  )
}

function EntryContent({ entry }: { entry: AddEntry }) {
  return (
    <>
      <span className="subprojects-ico">
        <Glyph name={entry.glyph} />
      </span>
      <span className="upload-file-text">{entry.text}</span>
    </>
  )
}
