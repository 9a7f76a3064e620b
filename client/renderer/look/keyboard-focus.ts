/**
 * Marks the focused element only after the user has pressed the Tab key. The browser's own mark would also appear on a
 * dialog that takes the focus by itself.
 */
export function showFocusToKeys(): void {
  const { dataset } = document.documentElement
  addEventListener(
    'keydown',
    ({ key }) => {
      if (key === 'Tab') dataset['keys'] = ''
    },
    true,
  )
  addEventListener('pointerdown', () => delete dataset['keys'], true)
}
