/** A part of the page as plain data. */
export type Drawn = string | DrawnElement

interface DrawnElement {
  readonly name: string
  readonly attributes: Readonly<Record<string, string>>
  readonly inside: readonly Drawn[]
}

/** The window as its user last saw it on the screen that it opens with. */
export interface LastLook {
  readonly uid: string
  readonly hash: string
  /** The page's colours and scale. */
  readonly style: string
  readonly drawn: Drawn
}

/** In the local storage. */
export type LastLookKey = 'last_look'
