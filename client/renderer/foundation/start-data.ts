import { shell } from '#shell/page'
import { bridge } from './bridge.ts'

let latest: unknown = shell.startRecord['initData']

/** Calls back with what this window was opened with, if anything, and again whenever it gets something new. */
export function onStartData<Data>(listener: (data: Data) => void): () => void {
  const off = bridge.on('browser:init', data => {
    latest = data
    listener(data as Data)
  })
  if (latest !== undefined) listener(latest as Data)
  return off
}
