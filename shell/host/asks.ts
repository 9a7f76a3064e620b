import type { PageFiles } from '../files.ts'
import type { Ask, Bridge } from './bridge.ts'
import type { Clipboard, HttpClient } from './types.ts'

export interface AskParts {
  readonly files: PageFiles
  readonly clipboard: Clipboard
  readonly http: HttpClient
  pressAccelerator(accelerator: string): void
}

/** Answers what a page asks of the shell itself. */
export async function answerAsk(parts: AskParts, request: Ask, bridge: Bridge): Promise<unknown> {
  const { method, args } = request
  if (method.startsWith('files.')) return answerFiles(parts.files, method.slice('files.'.length), request)
  switch (method) {
    case 'request':
      return parts.http.request({ ...args[0], signal: request.signal })
    case 'clipboard.readText':
      return parts.clipboard.readText()
    case 'clipboard.writeText':
      return parts.clipboard.writeText(String(args[0]))
    case 'localPaths':
      return localPaths(bridge, request.contextId, Number(args[0]))
    case 'accelerator':
      return parts.pressAccelerator(String(args[0]))
    default:
      throw new Error(`The shell doesn't know "${method}"`)
  }
}

function answerFiles(files: PageFiles, name: string, { args, part }: Ask): unknown {
  if (!Object.hasOwn(files, name)) throw new Error(`The shell has no file operation "${name}"`)
  if (name !== 'list') return (files as any)[name](...args)
  // The page puts the parts together: nothing travels twice.
  return files.list(String(args[0]), part).then(() => null)
}

/** The browser knows the path of a file that the user dropped or pasted; the page only has the file. */
async function localPaths({ session }: Bridge, contextId: number, id: number): Promise<string[]> {
  const { result: list } = await session.send('Runtime.evaluate', {
    expression: `shellFiles(${id})`,
    contextId,
  })
  if (!list.objectId) return []
  try {
    const { result: fields } = await session.send('Runtime.getProperties', {
      objectId: list.objectId,
      ownProperties: true,
    })
    const files = fields.filter(({ name, value }: any) => /^\d+$/.test(name) && value?.objectId)
    const paths = await Promise.all(
      files.map(async ({ value }: any) => {
        const { path } = await session.send('DOM.getFileInfo', { objectId: value.objectId })
        session.tell('Runtime.releaseObject', { objectId: value.objectId })
        return path as string
      }),
    )
    return paths.filter(path => path !== '')
  } finally {
    session.tell('Runtime.releaseObject', { objectId: list.objectId })
  }
}
