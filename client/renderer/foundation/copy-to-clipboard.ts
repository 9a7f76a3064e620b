import { shell } from '#shell/page'
import { toast } from './toast.ts'

/** Copies a text to the clipboard. Then shows the user a message that says whether this worked. */
export async function copyToClipboard(text: string, failure = '复制失败，请手动复制'): Promise<void> {
  try {
    await shell.clipboard.writeText(text)
    toast.success('复制成功')
  } catch (error) {
    console.warn('[copyToClipboard]', error)
    toast.error(failure)
  }
}
