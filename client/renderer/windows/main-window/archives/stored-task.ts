import { bridge } from '../../../foundation/bridge.ts'

/** A decompression that the service works on, and what is needed to follow it. */
export interface FollowedTask {
  readonly taskInfo: {
    readonly taskId: string
    readonly title: string
    /** Of the archive, in bytes. */
    readonly size: number
  }
  readonly fileData: { readonly fid: string; readonly file_name: string }
  /** The address of the folder it goes to. */
  readonly openFilePath: string
}

const KEY = 'unzip_info'

function store(task: FollowedTask | undefined): void {
  bridge.invoke('user.remember', KEY, task).catch(error => console.error('[unzip] stored task', error))
}

/** The user's running decompression, so that he hears of its end also after the client was killed. */
export const unzipInfoStore = {
  save: (task: FollowedTask) => store(task),
  load: () => bridge.invoke('user.recall', KEY) as Promise<FollowedTask | undefined>,
  clear: () => store(undefined),
}
