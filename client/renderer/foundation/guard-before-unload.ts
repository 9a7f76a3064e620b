/** The browser asks before the page is left. Returns what takes the guard off again. */
export function guardBeforeUnload({ needBlock }: { needBlock: boolean | (() => boolean) }): () => void {
  const guard = (event: BeforeUnloadEvent) => {
    if (typeof needBlock === 'function' ? needBlock() : needBlock) event.preventDefault()
  }
  addEventListener('beforeunload', guard)
  return () => removeEventListener('beforeunload', guard)
}
