import { createHash, createPublicKey, verify } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { startTestCloud, type TestCloud } from '../testing.ts'

let cloud: TestCloud
beforeAll(async () => {
  cloud = await startTestCloud()
})
beforeEach(() => cloud.steer.send('DELETE', '/releases'))
afterAll(() => cloud.close())

function ask(path: string, guid = 'g1', authorization?: string) {
  const at = String(Date.now())
  const proof = createHash('md5').update(`${guid}${at}`).digest('hex').slice(0, 8)
  return cloud.guest.send('GET', path, {
    headers: { 'x-guid': guid, 'x-tm': at, 'x-ch': 'pcjwv@other_ch', authorization: authorization ?? proof },
  })
}

const offer = (version: string, fields: object = {}) =>
  cloud.steer.post('/releases', {
    platform: 'linux',
    version,
    notes: '更快\n更稳',
    files: [{ name: 'vemlo.AppImage', content: `package ${version}` }],
    ...fields,
  })

it('offers a signed package that can be fetched in pieces', async () => {
  expect((await ask('/update/linux/x64/1.8.8')).status).toBe(204)
  await offer('1.9.0')
  await offer('1.10.0')
  const { body } = await ask('/update/linux/x64/1.8.8')
  expect(body).toMatchObject({ version: '1.10.0', releaseNotes: '更快\n更稳' })
  const [file] = body.files

  const parts = await Promise.all(
    ['bytes=0-4', 'bytes=5-'].map(range => cloud.guest.send('GET', file.url, { headers: { range } })),
  )
  expect(parts.map(({ status }) => status)).toEqual([206, 206])
  expect(parts[1]!.headers['content-range']).toBe('bytes 5-13/14')
  const bytes = Buffer.concat(parts.map(part => part.bytes))
  expect(bytes.toString()).toBe('package 1.10.0')
  expect(createHash('sha512').update(bytes).digest('hex')).toBe(file.sha512)
  const past = await cloud.guest.send('GET', file.url, { headers: { range: 'bytes=14-' } })
  expect(past).toMatchObject({ status: 416, headers: { 'content-range': 'bytes */14' } })

  const { override } = JSON.parse(readFileSync(join(cloud.dataDir, 'environment.json'), 'utf8'))
  const key = createPublicKey({ key: Buffer.from(override.updateKey, 'base64'), format: 'der', type: 'spki' })
  const signed = Buffer.from(`${body.version}\n${file.sha512}`)
  expect(verify(null, signed, key, Buffer.from(file.signature, 'base64'))).toBe(true)
})

it.each([
  { why: 'the same version', path: '/update/linux/x64/1.9.0', status: 204 },
  { why: 'a newer version', path: '/update/linux/x64/1.10.0', status: 204 },
  { why: 'another system', path: '/update/win32/x64/1.0.0', status: 204 },
  { why: 'another processor', path: '/update/linux/arm64/1.0.0', status: 204 },
  { why: 'an older version', path: '/update/linux/x64/1.8.8', status: 200 },
  { why: 'a wrong proof', path: '/update/linux/x64/1.8.8', authorization: '00000000', status: 401 },
  { why: 'no device', path: '/update/linux/x64/1.8.8', guid: '', status: 401 },
])('answers $status if a client with $why wants an update', async ({ path, guid, authorization, status }) => {
  await offer('1.9.0', { arch: 'x64' })
  expect((await ask(path, guid, authorization)).status).toBe(status)
})

it('returns the newest version, with the fields that the operator has changed', async () => {
  const read = async () => (await cloud.guest.get('/api/client_version', { sys: 'linux' })).body
  expect((await read()).data).toMatchObject({ version: '', needUpgradeVersion: '' })
  await offer('1.9.0')
  const { success, data } = await read()
  expect({ success, version: data.version }).toEqual({ success: true, version: '1.9.0' })
  expect(data.upgradeAlertModal.find(({ system }: any) => system === 'others').descText).toBe('更快\n更稳')
  expect((await cloud.guest.get(data.winInstallerUrl)).bytes.toString()).toBe('package 1.9.0')
  await cloud.steer.post('/settings', { client_version: { updaterDamageVerList: ['all'] } })
  expect((await read()).data.updaterDamageVerList).toEqual(['all'])
})

it('lets a tester offer packages from the disk, even with a wrong signature, but refuses invalid versions and paths', async () => {
  const files = [{ path: import.meta.filename, signature: 'wrong' }]
  expect((await offer('2.0.0', { files })).status).toBe(200)
  const { body } = await ask('/update/linux/x64/1.8.8')
  expect(body.files[0].signature).toBe('wrong')
  expect((await cloud.guest.get(body.files[0].url)).bytes).toEqual(readFileSync(import.meta.filename))
  expect((await offer('2.1.0', { files: [{ path: '/no/such/file' }] })).status).toBe(404)
  expect((await offer('latest')).status).toBe(400)
  expect((await cloud.guest.get('/releases/..%2F..%2Fsecrets.json/x')).status).toBe(404)
})
