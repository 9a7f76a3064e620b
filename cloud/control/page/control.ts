interface Account {
  uid: string
  nickname: string
  member_type: string
}

interface Order {
  order_token: string
  product_name?: string
  price?: number
  uid?: string
}

// The token stays on this side of the connection until a request sends it as a header.
const token = location.hash.slice(1)
const byId = (id: string) => document.getElementById(id)!

async function ask<T = unknown>(method: string, path: string, body?: object): Promise<T> {
  const answer = await fetch(path, {
    method,
    headers: { 'x-control-token': token },
    body: body && JSON.stringify(body),
  })
  const text = await answer.text()
  if (!answer.ok) throw new Error(text ? JSON.parse(text).message : `${answer.status}`)
  return (text ? JSON.parse(text) : undefined) as T
}

/** Does what a button says, then shows what has changed. */
function act(method: string, path: string, body?: object): void {
  ask(method, path, body).then(refresh, (error: Error) => {
    byId('state').textContent = error.message
  })
}

function element<K extends keyof HTMLElementTagNameMap>(
  tag: K,
  fields: Partial<HTMLElementTagNameMap[K]>,
  ...children: (Node | string)[]
): HTMLElementTagNameMap[K] {
  const made = Object.assign(document.createElement(tag), fields)
  made.append(...children)
  return made
}

function button(text: string, title: string, onclick: () => void): HTMLButtonElement {
  return element('button', { textContent: text, title, onclick, type: 'button' })
}

const shown = new Map<string, string>()

/** Redraws only what has changed, or a button would vanish under the pointer. */
function show<T>(id: string, items: T[], draw: (item: T) => Node, empty: string): void {
  const text = JSON.stringify(items)
  if (shown.get(id) === text) return
  shown.set(id, text)
  const rows = items.length > 0 ? items.map(draw) : [element('p', { className: 'soft', textContent: empty })]
  byId(id).replaceChildren(...rows)
}

const row = (...children: (Node | string)[]) => element('div', { className: 'row' }, ...children)
const time = (at: number) => new Date(at).toLocaleTimeString('en-GB')

async function refresh(): Promise<void> {
  const [accounts, codes, sms, orders, faults, requests, clock] = await Promise.all([
    ask<Account[]>('GET', '/accounts'),
    ask<{ token: string; kind: string; address: string; made_at: number }[]>('GET', '/qr'),
    ask<{ mobile: string; code: string; made_at: number }[]>('GET', '/sms'),
    ask<Order[]>('GET', '/orders').catch(() => undefined),
    ask<{ path?: string; times: number; fault: object }[]>('GET', '/faults'),
    ask<{ at: number; method: string; url: string; status: number; ms: number; uid: string }[]>(
      'GET',
      '/requests',
    ),
    ask<{ now: number }>('GET', '/clock'),
  ])
  byId('state').textContent = `${accounts.length} accounts`
  byId('now').textContent = new Date(clock.now).toLocaleString('en-GB')

  show(
    'codes',
    codes,
    code =>
      row(
        element('span', { className: 'soft' }, `${time(code.made_at)} ${code.kind}`),
        ...accounts.map(({ uid, nickname, member_type }) =>
          button(nickname, `${uid}, ${member_type}`, () =>
            act('POST', '/qr/confirm', { token: code.token, uid }),
          ),
        ),
        element('a', { href: code.address, target: '_blank', textContent: 'as on the phone' }),
      ),
    'No client shows a code at the moment.',
  )
  show(
    'sms',
    sms,
    ({ mobile, code, made_at }) =>
      row(element('span', {}, mobile), element('span', { className: 'code' }, code), time(made_at)),
    'Nothing was sent in the last minutes.',
  )
  byId('payments').hidden = !orders
  show(
    'orders',
    orders ?? [],
    ({ order_token, product_name = order_token, price, uid }) =>
      row(
        element('span', {}, product_name),
        element('span', { className: 'soft' }, `¥${price} · ${uid}`),
        ...['pay', 'fail', 'expire'].map(result =>
          button(result, `${result} this order`, () => act('POST', `/orders/${order_token}`, { result })),
        ),
      ),
    'No order waits for its payment.',
  )
  show(
    'faults',
    faults,
    ({ path, times, fault }) =>
      row(
        element('span', {}, path || 'every path'),
        element('span', { className: 'soft' }, `${JSON.stringify(fault)}, ${times || 'until removed'}`),
      ),
    'Everything answers as it should.',
  )
  if (faults.length > 0 && !byId('faults').querySelector('button')) {
    byId('faults').append(
      row(button('Remove all', 'Everything answers again', () => act('DELETE', '/faults'))),
    )
  }

  const table = element('table', {})
  for (const { at, method, url, status, ms, uid } of requests.slice(0, 40)) {
    const cells = [time(at), uid, method, String(status || 'cut'), `${ms.toFixed(1)} ms`, url.split('?')[0]!]
    table.append(
      element(
        'tr',
        { className: status >= 400 || status === 0 ? 'failed' : '' },
        ...cells.map((text, column) =>
          element('td', {
            textContent: text,
            title: column === 5 ? url : '',
            className: column === 5 ? 'path' : '',
          }),
        ),
      ),
    )
  }
  byId('requests').replaceChildren(table)
  const paths = [...new Set(requests.map(({ url }) => url.split('?')[0]!))].sort()
  show('paths', paths, value => element('option', { value }), '')
}

function onSubmit(id: string, job: (fields: FormData, pressed: HTMLButtonElement) => void): void {
  byId(id).addEventListener('submit', event => {
    event.preventDefault()
    job(new FormData(event.target as HTMLFormElement), (event as SubmitEvent).submitter as HTMLButtonElement)
  })
}

onSubmit('fault', fields =>
  act('POST', '/faults', {
    path: fields.get('path'),
    times: Number(fields.get('times')),
    fault: JSON.parse(String(fields.get('fault'))),
  }),
)
onSubmit('clock', async (_fields, pressed) => {
  const { offset } = await ask<{ offset: number }>('GET', '/clock')
  const forward = Number(pressed.value) * 3_600_000
  act('POST', '/clock', { offset: forward && offset + forward })
})
onSubmit('reset', (_fields, pressed) => {
  if (confirm('All accounts, files and logins will be replaced.'))
    act('POST', '/reset', { seed: pressed.value })
})

async function watch(): Promise<void> {
  await refresh().catch((error: Error) => {
    byId('state').textContent = `No answer: ${error.message}`
  })
  setTimeout(watch, 1000)
}
void watch()
