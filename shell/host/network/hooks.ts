import type { HeaderHook, Off } from '../types.ts'
import { createUrlFilter } from './hosts.ts'
import type { Log } from './log.ts'

/** A hook that throws is reported and skipped, since the request is more important. */
export class Hooks {
  private readonly hooks = new Set<{ readonly hook: HeaderHook; readonly matches: (url: URL) => boolean }>()
  private readonly log: Log

  constructor(log: Log) {
    this.log = log
  }

  add(hook: HeaderHook): Off {
    const entry = { hook, matches: createUrlFilter(hook.urls) }
    this.hooks.add(entry)
    return () => this.hooks.delete(entry)
  }

  beforeSend(url: URL, method: string, headers: Record<string, string>): void {
    this.call(url, hook => hook.beforeSend?.({ url: url.href, method, headers }))
  }

  received(url: URL, status: number, setCookies: readonly string[]): void {
    this.call(url, hook => hook.received?.({ url: url.href, status, setCookies }))
  }

  private call(url: URL, action: (hook: HeaderHook) => void): void {
    for (const { hook, matches } of this.hooks) {
      if (!matches(url)) continue
      try {
        action(hook)
      } catch (error) {
        this.log('error', `A header hook failed for ${url.origin}: ${error}`)
      }
    }
  }
}
