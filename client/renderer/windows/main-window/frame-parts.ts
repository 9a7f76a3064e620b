import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { PopoverItem } from '../../controls/menus/operation-popover.tsx'

export type Section = 'list' | 'transport' | 'backup'

/** What the menus offer to add, beside files and folders. */
export interface AddActions {
  /** `position` names the menu for analytics. */
  readonly createBt: (position: string) => void
  readonly createUrl: (position: string) => void
  /** One entry for each kind of folder. `source` names the menu, too. */
  readonly backups: (source: string) => readonly PopoverItem[]
}

export type TransportType = 'upload' | 'download' | 'cloud' | 'file_transfer'

export interface FrameParts {
  readonly addActions: { readonly [Name in keyof AddActions]?: AddActions[Name] | undefined }
  /** Where work is under way, and the number of its tasks. */
  readonly running: { readonly [section in Section]?: { readonly count: number } | undefined }
  readonly transportCounts: Readonly<Partial<Record<TransportType, number>>>
}

const parts = createStore<FrameParts>(() => ({
  addActions: {},
  running: {},
  transportCounts: {},
}))

/** Screens and engines bring what the frame offers of theirs; its entries appear with it. */
export function provideToFrame(added: Partial<FrameParts>): void {
  parts.setState(before => ({
    addActions: { ...before.addActions, ...added.addActions },
    running: { ...before.running, ...added.running },
    transportCounts: { ...before.transportCounts, ...added.transportCounts },
  }))
}

export function useFramePart<Name extends keyof FrameParts>(name: Name): FrameParts[Name] {
  return useStore(parts, state => state[name])
}
