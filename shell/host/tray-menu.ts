import { type DefinedInterface, defineInterface, Variant } from 'dbus-native'
import type { MenuItem } from './types.ts'

/** An entry as the desktop reads it. Each entry of its submenu is again an `Entry`. */
type Entry = [id: number, properties: Record<string, Variant>, submenu: readonly Variant<Entry>[]]
/** The type `Entry` in the notation of the message bus. */
const ENTRY = '(ia{sv}av)'

/** The menu of the tray icon. The desktop draws it, and reports which entry the user has chosen. */
export class TrayMenu {
  /** The methods and signals of the menu that other programs can use. */
  readonly offer: DefinedInterface
  /** The id of an entry is its index in both lists. The menu itself has the id 0. */
  private items: MenuItem[] = []
  private entries: Entry[] = []
  private revision = 0

  constructor() {
    this.offer = defineInterface({
      name: 'com.canonical.dbusmenu',
      properties: { Version: { type: 'u', access: 'read', value: 3 } },
      methods: {
        // Returns all levels of the menu, even if the desktop has asked only for the first one.
        GetLayout: {
          in: { parent: 'i', levels: 'i', names: 'as' },
          out: { revision: 'u', layout: ENTRY },
          handler: ({ parent }) => ({ revision: this.revision, layout: this.entry(parent) }),
        },
        GetGroupProperties: {
          in: { ids: 'ai', names: 'as' },
          out: { properties: 'a(ia{sv})' },
          handler: ({ ids }) => ids.map((id: number) => this.entry(id).slice(0, 2)),
        },
        // The menu doesn't change when it opens. Some desktops call the first of these methods, others the second one.
        AboutToShow: { in: { id: 'i' }, out: { hasChanged: 'b' }, handler: () => false },
        AboutToShowGroup: {
          in: { ids: 'ai' },
          out: { changed: 'ai', unknown: 'ai' },
          handler: () => ({ changed: [], unknown: [] }),
        },
        // Clicks are reported to the first of these methods by some desktops, and to the second one by others.
        Event: {
          in: { id: 'i', event: 's', data: 'v', time: 'u' },
          handler: ({ id, event }) => this.hear(id, event),
        },
        EventGroup: {
          in: { events: 'a(isvu)' },
          out: { unknown: 'ai' },
          handler: ({ events }) => {
            for (const [id, event] of events) this.hear(id, event)
            return []
          },
        },
      },
      signals: { LayoutUpdated: { args: { revision: 'u', parent: 'i' } } },
    })
  }

  set(items: readonly MenuItem[]): void {
    this.items = []
    this.entries = []
    this.add({ submenu: items })
    this.revision++
  }

  /** Makes the desktop read the menu again. */
  reportChange(): void {
    this.offer.emit['LayoutUpdated']!(this.revision, 0)
  }

  private hear(id: number, event: string): void {
    if (event === 'clicked') this.items[id]?.click?.()
  }

  private entry(id: number): Entry {
    const entry = this.entries[id]
    if (!entry) throw new Error(`The menu has no entry ${id}`)
    return entry
  }

  private add(item: MenuItem): Entry {
    const id = this.items.push(item) - 1
    const entry: Entry = [id, propertiesOf(item), []]
    this.entries[id] = entry
    entry[2] = (item.submenu ?? []).map(below => new Variant(ENTRY, this.add(below)))
    return entry
  }
}

function propertiesOf({ type, label = '', enabled = true, checked, submenu }: MenuItem): Entry[1] {
  if (type === 'separator') return { type: new Variant('s', 'separator') }
  return {
    // A single underscore would not be shown: it marks the next letter as the entry's key.
    label: new Variant('s', label.replaceAll('_', '__')),
    enabled: new Variant('b', enabled),
    ...(type === 'checkbox' && {
      'toggle-type': new Variant('s', 'checkmark'),
      'toggle-state': new Variant('i', Number(checked)),
    }),
    ...(submenu && { 'children-display': new Variant('s', 'submenu') }),
  }
}
