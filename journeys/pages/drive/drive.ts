import { store } from '../../../client/renderer/store/index.ts'
import '../store/store.ts'
import * as locations from '../../../client/renderer/store/lists/cloud-location.ts'
import { provideFileActions } from '../../../client/renderer/store/lists/file-actions.ts'
import type { ListState } from '../../../client/renderer/store/lists/list-state.ts'

declare global {
  var currentList: () => ListState
  /** The functions that find the folder of a file. */
  var cloudLocation: typeof locations
  /** Names of the files that a viewer was asked to show. */
  var previewed: string[]
}
globalThis.cloudLocation = locations
globalThis.currentList = () => {
  const { file } = store.getState()
  return file[file.listType]
}
globalThis.previewed = []
provideFileActions({ openPreview: ({ record }) => void previewed.push(record.file_name ?? '') })
