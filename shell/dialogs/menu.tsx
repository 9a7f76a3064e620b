import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { Icon } from './icon.tsx'
import type { MenuEntry, MenuJob } from './jobs.ts'
import { fitWindow, sendAnswer, startPage, useOutline } from './start.tsx'
import './menu.css'

/**
 * How long the pointer must rest on an entry before its submenu opens. The pointer crosses most entries only to reach
 * another one.
 */
const REST_MS = 150
const EDGE = 4

interface Box {
  readonly left: number
  readonly right: number
  readonly top: number
}

function Menu({ job }: { readonly job: MenuJob }) {
  useEffect(() => {
    const leave = () => sendAnswer(null)
    addEventListener('blur', leave)
    return () => removeEventListener('blur', leave)
  }, [])

  const { at } = job
  useOutline(at === null)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape does the same
    <div
      className="ground"
      onPointerDown={event => event.target === event.currentTarget && sendAnswer(null)}
      onContextMenu={event => event.preventDefault()}
    >
      {at ? (
        <Panel
          entries={job.entries}
          beside={{ left: at.x, right: at.x, top: at.y }}
          onLeave={() => sendAnswer(null)}
        />
      ) : (
        <OneWindow entries={job.entries} />
      )}
    </div>
  )
}

/** A menu that fills its window has no room beside it. So a submenu replaces the menu. */
function OneWindow({ entries }: { readonly entries: readonly MenuEntry[] }) {
  const [trail, setTrail] = useState<readonly MenuEntry[]>([])
  const last = trail.at(-1)
  return (
    <Panel
      key={last?.id}
      entries={last?.submenu ?? entries}
      beside={null}
      heading={last?.label}
      onInside={entry => setTrail([...trail, entry])}
      onLeave={() => (last ? setTrail(trail.slice(0, -1)) : sendAnswer(null))}
    />
  )
}

interface PanelProps {
  readonly entries: readonly MenuEntry[]
  /** The element beside which the panel opens; null if the panel fills the window. */
  readonly beside: Box | null
  readonly heading?: string | undefined
  readonly onInside?: (entry: MenuEntry) => void
  readonly onLeave: () => void
  readonly sub?: boolean
}

function Panel({ entries, beside, heading, onInside, onLeave, sub = false }: PanelProps) {
  const panel = useRef<HTMLDivElement>(null)
  const [open, setOpen] = useState<{ entry: MenuEntry; box: Box } | null>(null)
  const rest = useRef<ReturnType<typeof setTimeout>>(undefined)

  useLayoutEffect(() => {
    const element = panel.current!
    const { offsetWidth: width, offsetHeight: height } = element
    if (beside) {
      const right = beside.right + width + EDGE <= innerWidth
      const left = right ? beside.right : beside.left - width
      element.style.left = `${Math.max(EDGE, Math.min(left, innerWidth - width - EDGE))}px`
      element.style.top = `${Math.max(EDGE, Math.min(beside.top, innerHeight - height - EDGE))}px`
    } else {
      fitWindow({ width: innerWidth, height })
    }
    if (sub || heading) itemsOf(element)[0]?.focus()
    else element.focus()
    return () => clearTimeout(rest.current)
  }, [beside, sub, heading])

  function enter(entry: MenuEntry, item: Element): void {
    if (onInside) {
      onInside(entry)
      return
    }
    const { left, right, top } = item.getBoundingClientRect()
    setOpen({ entry, box: { left: left + EDGE, right: right - EDGE, top: top - 7 } })
  }

  function choose(entry: MenuEntry, item: Element): void {
    if (!entry.enabled) return
    if (entry.type === 'submenu') enter(entry, item)
    else sendAnswer(entry.id)
  }

  function press(event: React.KeyboardEvent): void {
    event.stopPropagation()
    const all = itemsOf(panel.current!)
    const at = all.indexOf(document.activeElement as HTMLElement)
    const entry = entries.find(one => String(one.id) === all[at]?.dataset['id'])
    const focus = (index: number) => all[(index + all.length) % all.length]?.focus()
    if (event.key === 'ArrowDown') focus(at + 1)
    else if (event.key === 'ArrowUp') focus(at < 0 ? -1 : at - 1)
    else if (event.key === 'Home') focus(0)
    else if (event.key === 'End') focus(-1)
    else if (event.key === 'Escape' || (event.key === 'ArrowLeft' && (sub || heading))) onLeave()
    else if (event.key === 'Tab') sendAnswer(null)
    else if (entry && (event.key === 'Enter' || event.key === ' ')) choose(entry, all[at]!)
    else if (event.key === 'ArrowRight' && entry?.type === 'submenu') choose(entry, all[at]!)
    else if (event.key.length === 1) {
      const begins = (item: HTMLElement) => item.ariaLabel!.toLowerCase().startsWith(event.key.toLowerCase())
      ;[...all.slice(at + 1), ...all.slice(0, at + 1)].find(begins)?.focus()
    } else return
    event.preventDefault()
  }

  return (
    <>
      <div
        ref={panel}
        className={beside ? 'menu' : 'menu whole'}
        role="menu"
        tabIndex={-1}
        aria-label={heading}
        onKeyDown={press}
      >
        {heading && (
          <button type="button" className="heading" tabIndex={-1} onClick={onLeave}>
            <Icon name="back" />
            {heading}
          </button>
        )}
        {entries.map(entry =>
          entry.type === 'separator' ? (
            <hr key={entry.id} />
          ) : (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the menu has the keys of all its entries
            // biome-ignore lint/a11y/noStaticElementInteractions: it has a role, by the kind of the entry
            <div
              key={entry.id}
              data-id={entry.id}
              className={open?.entry === entry ? 'item open' : 'item'}
              {...ariaOf(entry, open?.entry === entry)}
              aria-disabled={!entry.enabled}
              tabIndex={-1}
              onClick={event => choose(entry, event.currentTarget)}
              onPointerEnter={event => {
                const item = event.currentTarget
                item.focus()
                clearTimeout(rest.current)
                rest.current = setTimeout(() => {
                  if (entry.type === 'submenu' && entry.enabled && !onInside) enter(entry, item)
                  else setOpen(null)
                }, REST_MS)
              }}
              onPointerLeave={() => clearTimeout(rest.current)}
            >
              <span className="mark">{entry.checked && <Icon name="check" />}</span>
              <span className="label">{entry.label}</span>
              {entry.accelerator && <kbd>{entry.accelerator}</kbd>}
              {entry.type === 'submenu' && <Icon name="forward" />}
            </div>
          ),
        )}
      </div>
      {open && (
        <Panel
          key={open.entry.id}
          entries={open.entry.submenu}
          beside={open.box}
          sub
          onLeave={() => {
            setOpen(null)
            itemsOf(panel.current!)
              .find(item => item.dataset['id'] === String(open.entry.id))
              ?.focus()
          }}
        />
      )}
    </>
  )
}

function itemsOf(panel: HTMLElement): HTMLElement[] {
  return [...panel.querySelectorAll<HTMLElement>(':scope > [role^="menuitem"]')]
}

function ariaOf(entry: MenuEntry, open: boolean): React.AriaAttributes & { role: string } {
  const label = { 'aria-label': entry.label }
  if (entry.type === 'checkbox') return { role: 'menuitemcheckbox', 'aria-checked': entry.checked, ...label }
  if (entry.type === 'submenu')
    return { role: 'menuitem', 'aria-haspopup': 'menu', 'aria-expanded': open, ...label }
  return { role: 'menuitem', ...label }
}

void startPage<MenuJob>(job => <Menu job={job} />)
