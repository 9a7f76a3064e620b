import type { Location } from 'react-router'

const KEPT = 50

interface Steps {
  readonly canGoBack: boolean
  readonly canGoForward: boolean
}

/** Where the user was among the lists. Other screens are no part of it. */
export class NavigationHistory {
  private readonly back: Location[] = []
  private forward: Location[] = []
  private current: Location | undefined
  /** The location that a step leads to: arriving there is no move of the user. */
  private awaited: Location | undefined

  get steps(): Steps {
    return { canGoBack: this.back.length > 0, canGoForward: this.forward.length > 0 }
  }

  /** For each location of a list, in the order of visits. */
  visit(location: Location): void {
    const { current, awaited } = this
    this.awaited = undefined
    this.current = location
    if (!current || awaited || current.pathname === location.pathname) return
    this.back.push(current)
    if (this.back.length > KEPT) this.back.shift()
    this.forward = []
  }

  /** The list that the user was in last. */
  get last(): Location | undefined {
    return this.current
  }

  /** Gives the location to go to, unless there is none or an earlier step is still on its way. */
  step(direction: 'back' | 'next'): Location | undefined {
    const [from, to] = direction === 'back' ? [this.back, this.forward] : [this.forward, this.back]
    if (this.awaited || !this.current || from.length === 0) return undefined
    this.awaited = from.pop()!
    to.push(this.current)
    return this.awaited
  }
}
