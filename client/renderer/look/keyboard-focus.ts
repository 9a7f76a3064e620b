/**
 * Whoever goes through the page with the Tab key sees where he is. To the browser a dialog that takes the focus by itself
 * looks the same, and would be ringed before anybody has touched a key.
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
