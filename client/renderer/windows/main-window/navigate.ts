/** Opens an address of this window: "/list/all". The router hears of it as of a link. */
export function navigateTo(path: string): void {
  location.hash = path
}

/** For what others send: "#/list/all". It must lead nowhere else. */
export function goToHash(hash: unknown): void {
  if (typeof hash === 'string' && hash.startsWith('#/')) navigateTo(hash)
}
