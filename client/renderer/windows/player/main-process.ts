import type { PlayerMessage } from '#shared/player.ts'
import type { EvokePayload } from '#shared/window-commands.ts'
import { shell } from '#shell/page'

/** With what the window was opened: the file, how it plays, and where its bytes come from. */
export interface PlayerStart {
  readonly title: string
  readonly address: string
  readonly data: Playing & { readonly action: 'video' | 'audio' }
}

/** What plays now; all values are texts. */
export interface Playing {
  readonly playerId: string
  readonly fid: string
  readonly position?: string
}

interface Handlers {
  /** Another file takes the place of this one. */
  change(playing: Playing): void
  /** Where the download goes to that was asked for here; empty when there is none. */
  chosen(filePath: string): void
  close(): void
}

/** Answers what the main process asks of this player, until it is ended. */
export function serve({ change, chosen, close }: Handlers): () => void {
  const events: Readonly<Record<string, (data: any) => void>> = {
    'window.videoChanged': change,
    'window.audioChanged': change,
    'download.onSelectPath': ({ filePath }) => chosen(filePath),
    'window.close': close,
  }
  return shell.on('player:message', ({ channel, text }: PlayerMessage) => {
    if (channel !== 'base_req') return
    const { id, event, data } = JSON.parse(text)
    const answer = Object.hasOwn(events, event) ? { data: {} } : { err_msg: 'invalid_method' }
    send('base_res', { id, ...answer })
    events[event]?.(data)
  })
}

/** Asks the main window for something by its name. */
export function evokeMainWindow(payload: EvokePayload): void {
  send('base_req', { id: crypto.randomUUID(), event: 'sys.evokeMainWindow', data: payload })
}

function send(channel: PlayerMessage['channel'], message: object): void {
  shell.post('player:message', { channel, text: JSON.stringify(message) } satisfies PlayerMessage)
}
