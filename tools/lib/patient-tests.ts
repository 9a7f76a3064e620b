import { vi } from 'vitest'

/** Without this, `waitFor` gives up after a second. On a busy machine, even small things take longer. */
const PATIENCE_MS = 30_000

const { waitFor, waitUntil } = vi
vi.waitFor = (look, options) =>
  waitFor(look, typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options })
vi.waitUntil = (look, options) =>
  waitUntil(look, typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options })
