/** Answers whether the text has arrived there; a page passes the `clipboard` of its shell. */
export async function copyToClipboard(
  text: string,
  clipboard: { writeText(text: string): Promise<void> },
): Promise<boolean> {
  try {
    await clipboard.writeText(text)
    console.log('复制成功')
    return true
  } catch (error) {
    console.warn('[copyToClipboard]', error)
    return false
  }
}
