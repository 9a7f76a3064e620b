import { expect, it } from 'vitest'
import { setLocalEnvironment } from '../env-config.ts'
import { maskSecrets } from './index.ts'

const drive = 'https://drive.test'
setLocalEnvironment({ cloudDriveUrl: drive })

it.each([
  {
    why: 'secret headers',
    from: { headers: { Cookie: '__pus=S1', authorization: 'S2', 'X-Csrf-Token': 'S3', 'x-biz-retry': '1' } },
    to: { headers: { Cookie: '***', authorization: '***', 'X-Csrf-Token': '***', 'x-biz-retry': '1' } },
  },
  {
    why: 'secret fields of a JSON text at any depth',
    from: {
      w_body:
        '{"pwd_id":"id","passcode":"S1","list":[{"share_fid_token":"S2","order_url":"https://pay.test/S3","remember_pwd":true,"access_password":1}]}',
    },
    to: {
      w_body:
        '{"pwd_id":"id","passcode":"***","list":[{"share_fid_token":"***","order_url":"***","remember_pwd":true,"access_password":1}]}',
    },
  },
  {
    why: 'secrets in a JSON text that was cut off',
    from: 'body: {"fid":"1","stoken":"S1\\"S2","sms_code":"S3',
    to: 'body: {"fid":"1","stoken":"***","sms_code":"***',
  },
  {
    why: 'secrets in the query of a drive request',
    from: `GET ${drive}/1/share?pwd_id=a&stoken=S1&pr=x failed`,
    to: `GET ${drive}/1/share?pwd_id=a&stoken=***&pr=x failed`,
  },
  {
    why: 'the queries of signed links and sign-in pages',
    from: [
      'https://dl.test/f.zip?e=1&x-sig=S1',
      `${drive}/cas/login?code=S2`,
      `${drive}/f?u=S4&auth_key=1`,
      'ftp://me:S3@host/f',
    ],
    to: ['https://dl.test/f.zip', `${drive}/cas/login`, `${drive}/f`, 'ftp://host/f'],
  },
  {
    why: 'signed links inside other addresses',
    from: 'app://x/picture?url=https%3A%2F%2Fdl.test%2F%E6%B9%96.png%3Fauth_key%3DS1%26e%3D1&w=1 失败',
    to: 'app://x/picture?url=https%3A%2F%2Fdl.test%2F%E6%B9%96.png&w=1 失败',
  },
  {
    why: 'the content of sign-in requests',
    from: { url: 'https://a.test/cas/ajax/x', params: { q: 'S1' }, data: 'S2', status: 200, code: 'S' },
    to: { url: 'https://a.test/cas/ajax/x', status: 200, code: 'S' },
  },
  {
    why: 'passcodes in links and texts of shares',
    from: `${drive}/s/a1?_c=S1&entry=x 提取码：S2\n密码: S3`,
    to: `${drive}/s/a1?_c=***&entry=x 提取码：***\n密码: ***`,
  },
  {
    why: 'links inside wrapped and magnet links',
    from: ['thunder://QUFS1', 'magnet:?xt=urn:btih:a&tr=https%3A%2F%2Ft.test%2FS1%2Fannounce&dn=b'],
    to: ['thunder://***', 'magnet:?xt=urn:btih:a&tr=***&dn=b'],
  },
  {
    why: 'cookies and form fields in a text',
    from: 'a=1; __pus=S1; kps=S2&b=2\nCookie: x=S3\nstatus: 200',
    to: 'a=1; __pus=***; kps=***&b=2\nCookie: ***\nstatus: 200',
  },
])('masks $why and keeps the rest', ({ from, to }) => {
  expect(maskSecrets(from)).toEqual(to)
})

it('masks the texts of an error that refers to itself', () => {
  const error = Object.assign(new Error('token=S1'), { code: 5, request: {} as any })
  error.request.error = error
  const masked = JSON.stringify(maskSecrets(error))
  expect(masked).toContain('"code":5')
  expect(masked).not.toContain('S1')
})
