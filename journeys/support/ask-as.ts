import { configureRequests } from '#shared/request/index.ts'
import type { Caller } from '../../cloud/testing.ts'

/** What the pages' own calls ask for from now on, they ask for as this user. */
export function askAs(caller: Caller): void {
  configureRequests({
    platform: 'linux',
    http: {
      async request({ url, method, headers, body }) {
        const answer = await caller.send(method, url, { headers, ...(body && { body: Buffer.from(body) }) })
        return { status: answer.status, headers: {}, body: answer.bytes }
      },
    },
  })
}
