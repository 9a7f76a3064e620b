import { bridge } from './bridge.ts'
import { toast } from './toast.ts'

/** Shows a web address in the system's browser. If no browser opens, shows a message. */
export function openOutside(url: string): void {
  bridge.invoke('sys.openExternal', url).catch(error => {
    console.error('[openOutside]', error)
    toast.error('无法打开系统浏览器')
  })
}
