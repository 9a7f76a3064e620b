import { shell } from '#shell/page'

// Gives tests access to the shell. They control this page from outside.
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
