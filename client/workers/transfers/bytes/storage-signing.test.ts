import { expect, it } from 'vitest'
import { noteServiceTime } from '#shared/request/service-clock.ts'
import { signQbsRequest } from './storage-signing.ts'
import type { UploadParams } from './types.ts'

it('dates a request by the clock of the service, however wrong the one here is', async () => {
  const date = 'Fri, 01 Feb 2030 08:00:00 GMT'
  noteServiceTime(date)
  const headers = await signQbsRequest(
    'PUT',
    new URL('https://storage.test/a'),
    { data: { bucket: 'b' } } as UploadParams,
    {},
    {
      userAgent: '',
      sign: async text => text,
    },
  )
  expect(Date.parse(headers['x-qbs-date']!) - Date.parse(date)).toBeLessThan(60_000)
  expect(headers['authorization']).toContain('2030')
  noteServiceTime(new Date().toUTCString())
})
