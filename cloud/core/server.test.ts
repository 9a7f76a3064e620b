import { afterAll, beforeAll, expect, it } from 'vitest'
import { startTestCloud, type TestCloud } from '../testing.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
afterAll(() => cloud.close())

it('knows who calls', async () => {
  const caller = cloud.signIn()
  expect((await caller.get('/desktop/account/userinfo')).body.data.uid).toBe(caller.uid)
  console.log(
    (await cloud.guest.get('/desktop/account/userinfo')).body,
    (await cloud.steer.get('/accounts')).body,
  )
  console.log(await cloud.guest.get('/nope'))
})
