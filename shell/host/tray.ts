import { basename, dirname, extname } from 'node:path'
import { defineInterface, type MessageBus } from 'dbus-native'
import { Events } from './emitter.ts'
import { openSessionBus } from './message-bus.ts'
import { TrayMenu } from './tray-menu.ts'
import type { MenuItem, Tray, TrayEvents } from './types.ts'

/** The desktop's list of tray icons. Desktops without a tray don't have it. */
const WATCHER = 'org.kde.StatusNotifierWatcher'
/** The beginning of the names that panels have on the message bus if they show this list. */
const PANEL = 'org.kde.StatusNotifierHost'
/** Where the desktop finds the menu on the client's connection to the message bus. */
const MENU_PATH = '/StatusNotifierItem/Menu'
/**
 * Many users double-click a tray icon. A second click within this time counts as part of the first one. Otherwise it
 * would hide the window that the first click has shown.
 */
const DOUBLE_CLICK_MS = 400

/**
 * The client's icon in the tray. The client describes it on the desktop's message bus, and the desktop draws it. When
 * the client ends, even by a crash, its connection to the bus ends, and the icon disappears.
 */
export class HostTray extends Events<TrayEvents> implements Tray {
  /** Whether the desktop shows the icon now. */
  isSeen = false
  private readonly name: string
  private readonly hasDesktop: boolean
  private readonly menu = new TrayMenu()
  /** The connection to the desktop's message bus. Null until it is open, and after it has ended. */
  bus: MessageBus | null = null
  private questions = 0
  private clickedAt = -DOUBLE_CLICK_MS

  /** If `hasDesktop` is false, the icon is never shown. */
  constructor(name: string, hasDesktop: boolean) {
    super()
    this.name = name
    this.hasDesktop = hasDesktop
  }

  show(picture: string): void {
    const bus = this.hasDesktop ? openSessionBus() : null
    if (bus) this.offer(bus, picture).catch(() => {}) // without a message bus, the desktop has no tray
  }

  setMenu(items: readonly MenuItem[]): void {
    this.menu.set(items)
    if (this.bus) this.menu.reportChange()
  }

  close(): void {
    this.isSeen = false
    void this.bus?.close()
  }

  private async offer(bus: MessageBus, picture: string): Promise<void> {
    bus.connection.on('close', () => {
      this.bus = null
      this.setSeen(false)
    })
    bus.connection.on('message', ({ member = '', body = [] }) => {
      const name = member === 'NameOwnerChanged' ? String(body[0]) : ''
      const hasChanged = name === WATCHER || name.startsWith(PANEL) || member.startsWith('StatusNotifierHost')
      if (hasChanged) void this.register(bus)
    })
    await Promise.all([
      bus.export('/StatusNotifierItem', this.describe(picture)),
      bus.export(MENU_PATH, this.menu.offer),
    ])
    this.bus = bus
    for (const rule of [`arg0namespace='org.kde'`, `interface='${WATCHER}'`]) {
      await bus.addMatch(`type='signal',${rule}`)
    }
    await this.register(bus)
  }

  /** What the desktop can read of the icon, and how it reports clicks. */
  private describe(picture: string) {
    const fixed = (type: string, value: unknown) => ({ type, access: 'read', value }) as const
    return defineInterface({
      name: 'org.kde.StatusNotifierItem',
      properties: {
        Category: fixed('s', 'ApplicationStatus'),
        Id: fixed('s', this.name),
        Title: fixed('s', this.name),
        Status: fixed('s', 'Active'),
        // The desktop looks for a picture with this name, first in this folder.
        IconName: fixed('s', basename(picture, extname(picture))),
        IconThemePath: fixed('s', dirname(picture)),
        // The empty values are for a picture in the tooltip, and for a second text.
        ToolTip: fixed('(sa(iiay)ss)', ['', [], this.name, '']),
        Menu: fixed('o', MENU_PATH),
        // False means that a left click doesn't open the menu.
        ItemIsMenu: fixed('b', false),
      },
      methods: { Activate: { in: { x: 'i', y: 'i' }, handler: () => this.hearClick() } },
    })
  }

  private hearClick(): void {
    const now = performance.now()
    if (now - this.clickedAt < DOUBLE_CLICK_MS) return
    this.clickedAt = now
    this.emit('click')
  }

  /** Adds the icon to the desktop's list, and asks whether a panel shows this list. */
  private async register(bus: MessageBus): Promise<void> {
    const question = ++this.questions
    const call = (methods: string, member: string, ...texts: string[]) =>
      bus.invoke({
        destination: WATCHER,
        path: '/StatusNotifierWatcher',
        interface: methods,
        member,
        signature: 's'.repeat(texts.length),
        body: texts,
      })
    let isSeen = false
    try {
      await call(WATCHER, 'RegisterStatusNotifierItem', bus.name!)
      isSeen = await call('org.freedesktop.DBus.Properties', 'Get', WATCHER, 'IsStatusNotifierHostRegistered')
      // KDE always says yes, even if no panel shows the list.
      if (process.env['XDG_CURRENT_DESKTOP'] === 'KDE') {
        isSeen = (await bus.listNames()).some(name => name.startsWith(PANEL))
      }
    } catch {} // the desktop has no tray
    // If something has changed meanwhile, this answer is out of date, and another one follows.
    if (question === this.questions) this.setSeen(isSeen)
  }

  private setSeen(isSeen: boolean): void {
    const wasSeen = this.isSeen
    this.isSeen = isSeen
    if (isSeen !== wasSeen) this.emit('change')
  }
}
