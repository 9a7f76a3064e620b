import { clsx } from 'clsx'
import { Fragment, useEffect, useRef, useState } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { envConfig } from '#shared/env-config.ts'
import { appQuenta } from '#shared/tracking/index.ts'
import { CommonTips } from '../../../controls/tips/common-tips.tsx'
import { Glyph } from '../../../pictures/glyph.tsx'
import type { GlyphName } from '../../../pictures/pictures.ts'
import { dispatch, useSelector } from '../../../store/index.ts'
import { ETipsName } from '../../../store/tips-model.ts'
import { type TransportType, useFramePart } from '../frame-parts.ts'
import './transport-navigation.css'

interface TransportItem {
  readonly type: TransportType
  readonly text: string
  readonly glyph: GlyphName
  readonly click: string
}

const ITEMS: readonly TransportItem[] = [
  { type: 'upload', text: '上传', glyph: 'upload', click: 'function_transfer_upload' },
  { type: 'download', text: '下载', glyph: 'download', click: 'function_transfer_download' },
  { type: 'cloud', text: '云收藏', glyph: 'cloud-save', click: 'function_transfer_drivesave' },
  { type: 'file_transfer', text: '文件互传', glyph: 'devices', click: 'function_transfer_drivesave' },
]

export function TransportNavigation() {
  const tip = useSelector(state => state.tips[ETipsName.CLOUD_TAB])
  const items = ITEMS.filter(({ type }) => type !== 'cloud' || envConfig.enableCloudModule)
  return (
    <nav className="upload-list-task-box">
      {items.map(item => (
        <Fragment key={item.type}>
          <TransportNavItem item={item} />
          {item.type === 'cloud' && tip.show && (
            <CommonTips
              text={tip.text}
              onClose={() => dispatch.tips.close(ETipsName.CLOUD_TAB)}
              classNameWrap="cloud_tab_update_tips"
            />
          )}
        </Fragment>
      ))}
    </nav>
  )
}

function TransportNavItem({ item }: { item: TransportItem }) {
  const count = useFramePart('transportCounts')[item.type] ?? 0
  const { pathname } = useLocation()
  const navigate = useNavigate()
  const path = `/transport/${item.type}`
  const isSelected = pathname === path
  const before = useRef(count)
  const [hasGrown, setGrown] = useState(false)
  useEffect(() => {
    if (count > before.current) setGrown(true)
    before.current = count
  }, [count])

  function open() {
    appQuenta.click(item.click, { c: 'function', d: 'menu' })
    void navigate(path)
  }

  return (
    <button
      type="button"
      className={clsx('transport-task-box', item.type, isSelected && 'selected')}
      aria-current={isSelected ? 'page' : undefined}
      onClick={open}
    >
      <span className="transport-task-title">{item.text}</span>
      <span
        className={clsx('transport-task-num', hasGrown && 'animate')}
        onAnimationEnd={() => setGrown(false)}
      >
        {count}
      </span>
      <Glyph name={item.glyph} className="transport-task-ico" />
    </button>
  )
}
