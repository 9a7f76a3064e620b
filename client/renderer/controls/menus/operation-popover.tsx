import { Popover } from 'antd'
import { clsx } from 'clsx'
import {
  cloneElement,
  type HTMLAttributes,
  type KeyboardEvent,
  type ReactElement,
  type RefObject,
  useEffect,
  useRef,
  useState,
} from 'react'
import './menus.css'
import { useCloseWithWindow } from './use-close-with-window.ts'

export interface PopoverItem {
  readonly text: string
  readonly disabled?: boolean
  readonly handleClick: () => void
}

interface OperationPopoverProps {
  readonly items: readonly PopoverItem[]
  readonly placement: 'leftBottom' | 'bottomLeft' | 'bottom'
  /** Moves the commands from their usual place: to the right and down, in px. */
  readonly offset?: readonly [number, number]
  readonly onOpenChange?: (open: boolean) => void
  readonly children: ReactElement<HTMLAttributes<HTMLElement>>
}

/** Shows further commands while the pointer rests on an element, or when a key opens them. */
export function OperationPopover({
  items,
  placement,
  offset,
  onOpenChange,
  children,
}: OperationPopoverProps) {
  const [open, setOpen] = useState(false)
  /** The element that had the focus before the menu opened. It gets the focus back afterwards. */
  const [opener, setOpener] = useState<HTMLElement>()
  /**
   * True after the user has clicked a command. Ant Design may still try to open the menu after a delay, but the menu
   * must stay closed.
   */
  const isDone = useRef(false)
  useCloseWithWindow(open, () => setOpen(false))
  function change(next: boolean) {
    setOpen(next)
    onOpenChange?.(next)
    if (next) return
    opener?.focus()
    setOpener(undefined)
  }

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const { key, currentTarget } = event
    const isMeant = key === 'ArrowDown' || (!children.props.onClick && (key === 'Enter' || key === ' '))
    if (!isMeant || !currentTarget.matches(':focus-visible')) return
    event.preventDefault()
    setOpener(currentTarget)
    change(true)
  }

  return (
    <Popover
      placement={placement}
      align={offset && { offset: [...offset] }}
      open={open}
      onOpenChange={next => {
        if (!next || !isDone.current) change(next)
      }}
      arrow={false}
      classNames={{ root: 'main-operation-popover', container: 'main-operation-popover-box' }}
      content={
        <Commands
          items={items}
          hasKeys={open && opener !== undefined}
          onRun={item => {
            isDone.current = true
            change(false)
            item.handleClick()
          }}
          onLeave={() => change(false)}
        />
      }
    >
      {cloneElement(children, {
        onKeyDown,
        onMouseEnter() {
          isDone.current = false
        },
      })}
    </Popover>
  )
}

interface CommandsProps {
  readonly items: readonly PopoverItem[]
  /** Whether the user has opened the menu with a key. */
  readonly hasKeys: boolean
  readonly onRun: (item: PopoverItem) => void
  readonly onLeave: () => void
}

const STEPS: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 }

const buttonsOf = ({ current }: RefObject<HTMLElement | null>) => [
  ...current!.querySelectorAll<HTMLElement>('button:enabled'),
]

function Commands({ items, hasKeys, onRun, onLeave }: CommandsProps) {
  const box = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (!hasKeys) return
    // The buttons of the menu are still hidden at this moment, so they can't take the focus. Give it to the first
    // button in the next frame.
    const frame = requestAnimationFrame(() => buttonsOf(box)[0]?.focus({ preventScroll: true }))
    return () => cancelAnimationFrame(frame)
  }, [hasKeys])

  function onKeyDown(event: KeyboardEvent) {
    const step = STEPS[event.key]
    if (step === undefined) return
    event.preventDefault()
    const all = buttonsOf(box)
    const next = all.indexOf(event.target as HTMLElement) + step
    all.at(next % all.length)?.focus()
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the buttons inside have the focus.
    <div
      ref={box}
      onKeyDown={onKeyDown}
      onBlur={({ relatedTarget }) => {
        if (hasKeys && !box.current?.contains(relatedTarget)) onLeave()
      }}
    >
      {items.map(item => (
        <button
          key={item.text}
          type="button"
          className={clsx('main-operation-popover-item', item.disabled && 'operation-item-disabled')}
          disabled={item.disabled}
          onClick={event => {
            event.stopPropagation()
            onRun(item)
          }}
        >
          {item.text}
        </button>
      ))}
    </div>
  )
}
