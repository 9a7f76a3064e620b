import { clsx } from 'clsx'
import { appQuenta } from '#shared/tracking/index.ts'
import { dispatch, useSelector } from '../../../store/index.ts'
import { EViewMode } from '../../../store/list-view-settings.ts'
import './view-mode-menu.css'

const MODES = [
  { mode: EViewMode.LIST, text: '列表' },
  { mode: EViewMode.THUMBNAIL, text: '缩略图' },
] as const

/** Rows or thumbnails, for all lists. */
export function ViewModeMenu() {
  const viewMode = useSelector(({ file }) => file.viewMode)

  function choose(mode: EViewMode): void {
    appQuenta.click('function_state', { c: 'function', d: 'menu', state: mode })
    dispatch.file.changeViewMode(mode)
  }

  return (
    <div className="view-menu segmented-wrap">
      <div className={clsx('segmented-default-bg', viewMode === EViewMode.THUMBNAIL && 'second')} />
      {MODES.map(({ mode, text }) => (
        <button
          key={mode}
          type="button"
          tabIndex={-1}
          aria-label={text}
          aria-pressed={mode === viewMode}
          className={clsx('segmented-item view-type', mode, mode === viewMode && 'active')}
          onClick={() => choose(mode)}
        />
      ))}
    </div>
  )
}
