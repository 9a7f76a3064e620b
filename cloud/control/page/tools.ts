import {
  type Account,
  act,
  ask,
  button,
  byId,
  complain,
  element,
  type Order,
  row,
  show,
  time,
  watch,
} from './parts.ts'

interface Report {
  at: number
  kind: string
  category: string
  log?: object
  fields?: object
}

/** Rows of texts. The last column gets the remaining width, and shows its whole text when the pointer rests on it. */
function table(lines: { cells: string[]; full?: string; failed?: boolean }[]): HTMLTableElement {
  const rows = lines.map(({ cells, full, failed }) => {
    const drawn = cells.map(textContent => element('td', { textContent }))
    Object.assign(drawn.at(-1)!, { className: 'rest', title: full ?? cells.at(-1) })
    return element('tr', { className: failed ? 'failed' : '' }, ...drawn)
  })
  return element('table', {}, ...rows)
}

async function refresh(): Promise<void> {
  const wanted = new URLSearchParams({ count: '20' })
  for (const [name, value] of new FormData(byId('records-of') as HTMLFormElement)) {
    if (value) wanted.set(name, String(value))
  }
  const [accounts, orders, faults, requests, clock, records, shares, links] = await Promise.all([
    ask<Account[]>('GET', '/accounts'),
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
    // The list gets only the fields that it shows. Other fields change all the time: the list would be redrawn at each
    // change, and lose the account that the user has selected.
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
    'orders',
    orders,
    ({ order_token, product_name, price, uid }) =>
      row(
        element('span', {}, product_name),
        element('span', { className: 'soft' }, `¥${price} · ${uid}`),
        ...['fail', 'expire'].map(result =>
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
  if (pressed.value === 'cut') act('POST', '/push/cut', { uid })
  else act('POST', '/push', { uid, message: JSON.parse(String(fields.get('message'))) })
})
byId('records-of').addEventListener('input', () => void refresh())
onSubmit('records-of', () => void refresh())
onSubmit('clock', async (_fields, pressed) => {
  const forward = Number(pressed.value) * 3_600_000
  if (forward && !confirm('What ends until then is gone for good: files in recycle bins, shares, coupons.'))
    return
  const { offset } = await ask<{ offset: number }>('GET', '/clock')
  act('POST', '/clock', { offset: forward && offset + forward })
})
onSubmit('reset', (_fields, pressed) => {
  if (confirm('All accounts, files and logins will be replaced.'))
    act('POST', '/reset', { seed: pressed.value })
})

void watch(refresh)
