export interface Account {
  uid: string
  nickname: string
  member_type: string
}

export interface Order {
  order_token: string
  product_name: string
  price: number
  uid: string
}

// The token stands in the address after "#", which browsers never send. It leaves the page only as a header of
// requests.
const token = location.hash.slice(1)
// When the cloud restarts, the token after "#" in this page's address changes. Browsers don't load a page again if only
// this part of the address has changed, so this script does it.
addEventListener('hashchange', () => location.reload())
export const byId = (id: string) => document.getElementById(id)!

/**
 * True after the cloud has ended. Another program may then use the cloud's port. So this page sends no more requests,
 * since they contain the secret token.
 */
let hasEnded = false

export async function ask<T = unknown>(method: string, path: string, body?: object): Promise<T> {
  const answer =
    !hasEnded &&
    (await fetch(path, {
      method,
      headers: { 'x-control-token': token },
      body: body && JSON.stringify(body),
    }).catch(() => undefined))
  // After a restart, the cloud service no longer accepts the token in the address of this web page, and answers 403.
  // Then the web page can't be used any more.
  if (!answer || answer.status === 403) {
    hasEnded = true
    document.querySelector('main')!.inert = true
    throw new Error(
      'The client has ended or was started again, which prints a new address. If not, reload this page.',
    )
  }
  const text = await answer.text()
  if (!answer.ok) throw new Error(text ? JSON.parse(text).message : `${answer.status}`)
  return (text ? JSON.parse(text) : undefined) as T
}

/** Sends the request of a button, then shows what has changed. */
export function act(method: string, path: string, body?: object): void {
  ask(method, path, body).then(refresh).catch(complain)
}

export function complain(error: Error): void {
  byId('state').textContent = error.message
}

export function element<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  fields: Partial<HTMLElementTagNameMap[K]>,
  ...children: (Node | string)[]
): HTMLElementTagNameMap[K] {
  const made = Object.assign(document.createElement(tag), fields)
  made.append(...children)
  return made
}

export function button(text: string, title: string, onclick: () => void): HTMLButtonElement {
  return element('button', { textContent: text, title, onclick, type: 'button' })
}

const shown = new Map<string, string>()

/** Redraws only what has changed. Otherwise a button would vanish under the pointer. */
export function show<T>(id: string, items: T[], draw: (item: T) => Node, empty: string): void {
  const text = JSON.stringify(items)
  if (shown.get(id) === text) return
  shown.set(id, text)
  const rows = items.length > 0 ? items.map(draw) : [element('p', { className: 'soft', textContent: empty })]
  byId(id).replaceChildren(...rows)
}

export const row = (...children: (Node | string)[]) => element('div', { className: 'row' }, ...children)
export const time = (at: number) => new Date(at).toLocaleTimeString('en-GB')

let refresh: () => Promise<void>

/** Runs `job` at once, and then again every second to keep the page up to date. Stops when the cloud has ended. */
export async function watch(job: () => Promise<void>): Promise<void> {
  refresh = job
  await refresh().catch(complain)
  if (!hasEnded) setTimeout(watch, 1000, job)
}
