import { Icon } from './icon.tsx'
import type { Place } from './jobs.ts'
import { nameOf } from './paths.ts'

const NAMES: Readonly<Record<Place['kind'], string | null>> = {
  home: '主目录',
  desktop: '桌面',
  documents: '文档',
  downloads: '下载',
  pictures: '图片',
  computer: '计算机',
  drive: null,
}

interface PlacesProps {
  readonly places: readonly Place[]
  readonly path: string
  readonly onFolder: (path: string) => void
}

/** Buttons for the user's usual folders and for the connected disks. */
export function Places({ places, path, onFolder }: PlacesProps) {
  return (
    <nav className="places" aria-label="位置">
      {places.map(place => (
        <button
          key={place.path}
          type="button"
          aria-current={place.path === path ? 'location' : undefined}
          title={place.path}
          onClick={() => onFolder(place.path)}
        >
          <Icon name={place.kind} />
          <span className="text">{NAMES[place.kind] ?? nameOf(place.path)}</span>
        </button>
      ))}
    </nav>
  )
}
