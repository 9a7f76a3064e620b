import type { ComponentType } from 'react'
import type { RouteObject } from 'react-router'
import type { BridgeChannel, BridgeMessages } from '#shared/bridge-messages.ts'
import type { NotificationType } from '#shared/enumeration.ts'
import type { MenuCommand } from '#shared/navigation/lists.ts'
import type { NoticeOpenRequest } from '#shared/notices/notification-payload.ts'
import type { WindowCommandName, WindowCommands } from '#shared/window-commands.ts'
import type { PreviewerProps, PreviewRequest } from '../../store/lists/file-actions.ts'
import type { EPreviewHostType } from '../../store/lists/file-rules.ts'
import type { ModelTable } from '../../store/model.ts'
import type { FrameParts, Section } from './frame-parts.ts'
import type { Operation } from './lists/operations.ts'
import type { CardDeck } from './task-cards/card-tasks.ts'

export type WindowCommandTable = {
  readonly [Name in WindowCommandName]?: (payload: WindowCommands[Name]) => unknown
}

/**
 * All that one capability adds to the window, said in its `index.ts`. That file is loaded with the window: screens,
 * dialogs and whatever else is seldom needed come by `later(() => import(…))`.
 */
export interface Capability {
  /** Its screens, by section: each gets its address and its place in the frame. */
  readonly screens?: { readonly [S in Section]?: readonly RouteObject[] }
  /** What can be done with files of any list. Menus and bars that name the command show it. */
  readonly operations?: { readonly [Key in MenuCommand]?: Operation }
  /** What shows files of a kind. A function opens them elsewhere; a component is drawn over the window. */
  readonly previewers?: {
    readonly [Kind in EPreviewHostType]?:
      | { readonly open: (request: PreviewRequest) => unknown }
      | { readonly View: ComponentType<PreviewerProps> }
  }
  /** Its state, which joins the window's store. */
  readonly models?: ModelTable
  /** What takes part in the user's coming and going without being a model, by the names of those steps. */
  readonly steps?: Readonly<Record<string, Readonly<Record<string, (payload?: any) => unknown>>>>
  /** What the frame offers of it: what can be added, counts of tasks. */
  readonly frame?: Partial<FrameParts>
  /** Drawn with the frame, whatever screen is open. */
  readonly mounted?: readonly ComponentType[]
  /** Its tasks among the cards over every screen. */
  readonly cards?: readonly CardDeck[]
  /** Drawn beside the lists, above the capacity. */
  readonly siderCards?: readonly ComponentType[]
  /** Messages of the main process. */
  readonly hears?: { readonly [Channel in BridgeChannel]?: (payload: BridgeMessages[Channel]) => unknown }
  /** What other windows ask for by these names. */
  readonly commands?: WindowCommandTable
  /** Where a click on a notice of the desktop leads. */
  readonly notices?: { readonly [Type in NotificationType]?: (notice: NoticeOpenRequest) => unknown }
  /** Once, before anything is drawn: what it follows as long as the window lives. */
  readonly start?: () => void
}

type TableName = 'operations' | 'previewers' | 'commands' | 'notices'

let installed: readonly Capability[] = []
const tables = new Map<TableName, object>()

/** Before the first drawing: everybody else reads the list when he is asked for something. */
export function install(list: readonly Capability[]): void {
  installed = list
  tables.clear()
}

export const capabilities = (): readonly Capability[] => installed

/** What all of them add to one table. */
export function contributed<Name extends TableName>(name: Name): NonNullable<Capability[Name]> {
  const table = tables.get(name) ?? Object.assign({}, ...installed.map(capability => capability[name]))
  tables.set(name, table)
  return table
}
