import './simple-menu.css'

interface SimpleMenuProps {
  readonly items: readonly { readonly name: string; readonly key: string }[]
  readonly selectedKey: string
  readonly onSelect: (key: string) => void
}

/** A few words side by side, one of which is selected. */
export function SimpleMenu({ items, selectedKey, onSelect }: SimpleMenuProps) {
  return (
    <div className="simple-menu">
      {items.map(({ name, key }) => (
        <button
          key={key}
          type="button"
          aria-pressed={key === selectedKey}
          className="simple-menu-item"
          onClick={() => key !== selectedKey && onSelect(key)}
        >
          {name}
        </button>
      ))}
    </div>
  )
}
