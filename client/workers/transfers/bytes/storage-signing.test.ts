import { expect, it } from 'vitest'
import { noteServiceTime } from '#shared/request/service-clock.ts'
import { signQbsRequest } from './storage-signing.ts'
import type { UploadParams } from './types.ts'

it('signs a request with the time of the service, even if the clock of this computer is wrong', async () => {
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
