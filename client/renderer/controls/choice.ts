/** The user's choice in a long list, including entries that aren't loaded yet. */
export interface Choice {
  /**
   * If this is true, the user has chosen all entries except the marked ones. If it is false, the user has chosen only
   * the marked ones.
   */
  readonly isAll: boolean
  readonly marked: ReadonlySet<string>
}

export const ALL: Choice = { isAll: true, marked: new Set() }
export const NONE: Choice = { isAll: false, marked: new Set() }

export const isChosen = ({ isAll, marked }: Choice, id: string) => marked.has(id) !== isAll

export const countChosen = ({ isAll, marked }: Choice, total: number) =>
  isAll ? Math.max(0, total - marked.size) : marked.size

export function toggle({ isAll, marked }: Choice, id: string): Choice {
  const next = new Set(marked)
  if (!next.delete(id)) next.add(id)
  return { isAll, marked: next }
}
