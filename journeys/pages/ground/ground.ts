import { shell } from '#shell/page'

// This script belongs to a test page. Tests run code in the test page, and call the functions of `#shell/page` there
// through the global variable `ground`.
const heard: unknown[] = []
const dropped: File[] = []
shell.on('note', payload => heard.push(payload))
addEventListener('dragover', event => event.preventDefault())
addEventListener('drop', event => {
  event.preventDefault()
  dropped.push(...event.dataTransfer!.files)
})

declare global {
  var ground: { shell: typeof shell; heard: unknown[]; dropped: File[] }
}
globalThis.ground = { shell, heard, dropped }
