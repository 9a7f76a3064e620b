import { requestSettings } from '#shared/request/index.ts'

/** Reading more would hold the window up. */
const MAX_BYTES = 2 * 1024 ** 2
const TIMEOUT_MS = 20_000

/** Rejects for whatever is no JSON of a sound answer. */
export async function loadJson(url: string): Promise<unknown> {
  const { http } = requestSettings()
  const { status, body } = await http.request({
    url,
    method: 'GET',
    headers: {},
    timeout: TIMEOUT_MS,
    cookies: false,
  })
  if (status < 200 || status > 299) throw new Error(`The animation's file answers with HTTP ${status}`)
  if (body.length > MAX_BYTES) throw new Error(`The animation's file has ${body.length} bytes`)
  return JSON.parse(new TextDecoder().decode(body))
}
