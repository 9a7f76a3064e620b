import { expect, it } from 'vitest'
import { setLocalEnvironment } from '../env-config.ts'
import { HttpFailure, maskSecrets, type RequestAttempt } from '../request/index.ts'
import { filterApiLog } from './api-log.ts'

const drive = 'https://drive.test'
setLocalEnvironment({ cloudDriveUrl: drive })

const json = { 'content-type': 'application/json; charset=utf-8' }

function attempt(path: string, data: any, request: object = {}, more: object = {}): RequestAttempt {
  const url = path.startsWith('/') ? drive + path : path
  return {
    request: { url, method: 'GET', headers: {}, timeout: 1000, ...request },
    reply: { status: 200, headers: json, data },
    size: JSON.stringify(data ?? '').length,
    begin: 5,
    spent: 30,
    ...more,
  }
}

const post = { method: 'POST', headers: { 'x-biz-retry': '2' }, body: '{"passcode":"S1","fid":"f"}' }

it.each([
  {
    why: 'a successful request is reported briefly',
    given: attempt('/1/sort?pr=x&stoken=S1', { status: 200, code: 0, message: 'ok', data: { list: ['S1'] } }),
    reported: {
      w_res: `${drive}/1/sort`,
      w_param: 'pr=x&stoken=***',
      w_rt: 30,
      msg: 'success',
      c1: '200_0',
      bl2: '',
    },
  },
  {
    why: 'replies that the operator wants to see are reported whole',
    given: attempt('/1/member', { status: 200, code: 0, data: { member_type: 'VIP' } }),
    reported: {
      bl2: '{"member_type":"VIP"}',
      w_resp: '{"status":200,"code":0,"data":{"member_type":"VIP"}}',
    },
  },
  {
    why: 'a refusal is reported with request and reply, without secrets',
    given: attempt('/1/share', { status: 400, code: 41, message: 'no' }, post),
    reported: {
      msg: 'no',
      c1: '400_41',
      c3: '2',
      bl1: '{"passcode":"***","fid":"f"}',
      bl2: '{"status":400,"code":41,"message":"no"}',
    },
  },
  {
    why: 'an encrypted body is not reported',
    given: attempt(
      '/1/parse',
      { status: 400 },
      { ...post, headers: { 'X-U-Content-Encoding': 'wg' }, body: 'S1S1' },
    ),
    reported: { bl1: '[4 bytes]' },
  },
  {
    why: 'the bodies of sign-in requests are not reported',
    given: attempt(
      'https://account.test/cas/ajax/login?code=S1',
      { status: 500, message: 'no', st: 'S1' },
      post,
    ),
    reported: { w_res: 'https://account.test/cas/ajax/login', c1: '500_', bl1: '', bl2: '' },
  },
  {
    why: 'an error page is reported with its text',
    given: attempt('/1/sort', undefined, {}, { reply: { status: 502, headers: {}, data: '<h1>bad</h1>' } }),
    reported: { w_rc: 502, c1: 502, c2: 'STATUS-非200', bl2: '<h1>bad</h1>' },
  },
  {
    why: 'a request without an answer is reported with its error',
    given: attempt('/1/sort', undefined, {}, { reply: undefined, error: new HttpFailure('TIMEOUT', 'late') }),
    reported: { w_rc: -1, msg: 'late' },
  },
])('reports about requests: $why', ({ given, reported }) => {
  const record = maskSecrets(filterApiLog(given))
  expect(record).toMatchObject(reported)
  expect(JSON.stringify(record)).not.toContain('S1')
})

it.each([
  {
    why: 'polls that were answered "not yet"',
    given: attempt('https://a.test/cas/ajax/getServiceTicketByQrcodeToken', { status: 50004001 }),
  },
  {
    why: 'requests that were cancelled',
    given: attempt('/1/a', null, {}, { reply: undefined, error: new HttpFailure('CANCEL', 'x') }),
  },
  { why: 'requests that took two minutes or more', given: attempt('/1/a', {}, {}, { spent: 121_000 }) },
])('does not report requests of this kind: $why', ({ given }) => {
  expect(filterApiLog(given)).toBeUndefined()
})

it('keeps the record small when the reply is huge', () => {
  const list = Array.from({ length: 100_000 }, (_, n) => ({ n, name: 'x'.repeat(100) }))
  const record = filterApiLog(attempt('/1/member', { status: 200, data: { list, total: 5 } }))
  expect(JSON.stringify(record).length).toBeLessThan(40_000)
  expect(record!['bl2']).toMatch(/"total":5/)
})
