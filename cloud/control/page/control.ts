interface Account {
  uid: string
  nickname: string
  member_type: string
}

interface Order {
  order_token: string
  product_name: string
  price: number
  uid: string
}

interface Report {
  at: number
  kind: string
  category: string
  log?: object
  fields?: object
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
  ask(method, path, body).then(refresh, complain)
}

function complain(error: Error): void {
  byId('state').textContent = error.message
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

/** Rows of texts; the last column takes the room that is left and shows the rest when pointed at. */
function table(lines: { cells: string[]; full?: string; failed?: boolean }[]): HTMLTableElement {
  const rows = lines.map(({ cells, full, failed }) => {
    const drawn = cells.map(textContent => element('td', { textContent }))
    Object.assign(drawn.at(-1)!, { className: 'rest', title: full ?? cells.at(-1) })
    return element('tr', { className: failed ? 'failed' : '' }, ...drawn)
  })
  return element('table', {}, ...rows)
}

const row = (...children: (Node | string)[]) => element('div', { className: 'row' }, ...children)
const time = (at: number) => new Date(at).toLocaleTimeString('en-GB')

async function refresh(): Promise<void> {
  const wanted = new URLSearchParams({ count: '20' })
  for (const [name, value] of new FormData(byId('records-of') as HTMLFormElement)) {
    if (value) wanted.set(name, String(value))
  }
  const [accounts, codes, sms, orders, faults, requests, clock, records, shares, links] = await Promise.all([
    ask<Account[]>('GET', '/accounts'),
    ask<{ token: string; kind: string; address: string; made_at: number }[]>('GET', '/qr'),
    ask<{ mobile: string; code: string; made_at: number }[]>('GET', '/sms'),
    ask<Order[]>('GET', '/orders'),
    ask<{ path?: string; times: number; fault: object }[]>('GET', '/faults'),
    ask<{ at: number; method: string; url: string; status: number; ms: number; uid: string }[]>(
      'GET',
      '/requests',
    ),
    ask<{ now: number }>('GET', '/clock'),
    ask<Report[]>('GET', `/records?${wanted}`),
    ask<{ title: string; uid: string; status: number; share_url: string }[]>('GET', '/shares'),
    ask<{ title: string; link: string }[]>('GET', '/links'),
  ])
  byId('state').textContent = `${accounts.length} accounts`
  byId('now').textContent = new Date(clock.now).toLocaleString('en-GB')

  show(
    'push-uid',
    // Without what changes all the time, or the choice would be lost.
    accounts.map(({ uid, nickname }) => ({ uid, nickname })),
    ({ uid, nickname }) => element('option', { value: uid, textContent: nickname || uid }),
    '',
  )

  const names = new Map(accounts.map(({ uid, nickname }) => [uid, nickname]))
  const open = shares.filter(({ status }) => status === 1)
  show(
    'link',
    [
      ...open.map(({ title, uid, share_url }) => ({
        title: `${title} (${names.get(uid)})`,
        link: share_url,
      })),
      ...links,
    ],
    ({ title, link }) => element('option', { value: link, textContent: title }),
    '',
  )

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
    'No client shows a code at the moment. One that is signed in needs none.',
  )
  show(
    'sms',
    sms,
    ({ mobile, code, made_at }) =>
      row(element('span', {}, mobile), element('span', { className: 'code' }, code), time(made_at)),
    'Nothing was sent in the last minutes.',
  )
  show(
    'orders',
    orders,
    ({ order_token, product_name, price, uid }) =>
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

  byId('requests').replaceChildren(
    table(
      requests.slice(0, 40).map(({ at, method, url, status, ms, uid }) => ({
        cells: [time(at), uid, method, String(status || 'cut'), `${ms.toFixed(1)} ms`, url.split('?')[0]!],
        full: url,
        failed: status >= 400 || status === 0,
      })),
    ),
  )
  byId('records').replaceChildren(
    records.length > 0
      ? table(
          records.map(({ at, kind, category, ...report }) => ({
            cells: [time(at), kind, category, JSON.stringify(report.log ?? report.fields)],
          })),
        )
      : element('p', { className: 'soft', textContent: 'Nothing was reported.' }),
  )
  const paths = [...new Set(requests.map(({ url }) => url.split('?')[0]!))].sort()
  show('paths', paths, value => element('option', { value }), '')
}

function onSubmit(
  id: string,
  job: (fields: FormData, pressed: HTMLButtonElement) => void | Promise<void>,
): void {
  byId(id).addEventListener('submit', async event => {
    event.preventDefault()
    const pressed = (event as SubmitEvent).submitter as HTMLButtonElement
    try {
      await job(new FormData(event.target as HTMLFormElement), pressed)
    } catch (error) {
      complain(error as Error)
    }
  })
}

onSubmit('fault', fields =>
  act('POST', '/faults', {
    path: fields.get('path'),
    times: Number(fields.get('times')),
    fault: JSON.parse(String(fields.get('fault'))),
  }),
)
onSubmit('links', fields => navigator.clipboard.writeText(String(fields.get('link'))))

onSubmit('push', (fields, pressed) => {
  const uid = fields.get('uid')
  if (pressed.value === 'phone') {
    const path = `/来自手机/照片 ${new Date().toLocaleTimeString('en-GB').replaceAll(':', '-')}.jpg`
    act('POST', '/files', { uid, path, source: 'TRANSFER_FILE_TO_PC' })
  } else if (pressed.value === 'cut') act('POST', '/push/cut', { uid })
  else act('POST', '/push', { uid, message: JSON.parse(String(fields.get('message'))) })
})
byId('records-of').addEventListener('input', () => void refresh())
onSubmit('records-of', () => void refresh())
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
