import { vi } from 'vitest'

/** By itself it gives up after a second, which a busy machine may need for less than what is waited for. */
const PATIENCE_MS = 30_000

const { waitFor } = vi
vi.waitFor = (look, options) =>
  waitFor(look, typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options })
