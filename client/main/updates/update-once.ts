// For tests: one search for a newer version, in a process of its own that can be killed at any moment.
import { GenericUpdater } from './generic-updater.ts'

const [feedURL = '', updateKey = '', dataDir = ''] = process.argv.slice(2)
const send = async ({ url, headers }: { url: string; headers?: Readonly<Record<string, string>> }) => {
  const answer = await fetch(url, headers && { headers })
  return { status: answer.status, statusText: '', url, headers: Object.fromEntries(answer.headers), answer }
}
const updater = new GenericUpdater({
  ...{ feedURL, updateKey, dataDir, guid: 'g', version: '1.8.8', channel: 'c' },
  http: {
    async request(request) {
      const { answer, ...about } = await send(request)
      return { ...about, body: new Uint8Array(await answer.arrayBuffer()) }
    },
    async stream(request) {
      const { answer, ...about } = await send(request)
      return {
        ...about,
        stream: answer.body as AsyncIterable<Uint8Array>,
        cancel: () => void answer.body?.cancel(),
      }
    },
  },
})
const release = await updater.check()
if (release) await updater.install(release, () => {})
