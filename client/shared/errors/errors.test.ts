import { expect, it } from 'vitest'
import { BizError } from './biz-error.ts'
import { DatabaseError, EDBError } from './database-error.ts'
import * as text from './error-text.ts'

it.each([
  { options: {}, expected: { name: 'BizError', code: '', status: 0, level: 2, tips: '', where: '' } },
  {
    options: { level: 0, status: 0, name: '', code: 0 } as const,
    expected: { name: 'BizError', code: 0, level: 0 },
  },
])(
  'a BizError made from $options keeps zeros and gets defaults for missing fields',
  ({ options, expected }) => {
    expect(new BizError(options)).toMatchObject(expected)
  },
)

it('describes a failure with its cause', () => {
  const error = new BizError(
    { name: 'DRIVE_ERROR', code: 5, status: 400, where: 'list' },
    { message: 'cause' },
  )
  expect(error.message).toBe('cause')
  expect(error.getSortDesc()).toBe('5-DRIVE_ERROR')
  const lines = error.stringify().split('\n')
  expect(lines.slice(0, 4)).toEqual(['DRIVE_ERROR', 'code: 5;', 'status: 400;', 'where: list;'])
  expect(lines.at(-1)).toBe('originErr: {"message":"cause"};')
  const ring: any = {}
  ring.ring = ring
  expect(new BizError({}, ring).stringify()).toContain('originErr: 异常解析失败;')
})

const fid = 'a1'.repeat(16)
it.each([
  [undefined, 'no_message'],
  ['as it is', 'as it is'],
  [{ message: 'outer', originErr: { msg: 'inner' } }, 'inner'],
  [{ message: `[${fid}] of [${fid}]` }, `[fid] of [${fid}]`],
  [{ message: 'inner error x', status: 500 }, 'inner error. status_code: 500_-1'],
  [{ response: {}, data: { msg: 'no' } }, '[API-ERROR]: no'],
])('getErrString(%j) returns "%s"', (error, expected) => {
  expect(text.getErrString(error)).toBe(expected)
})

it('extracts error codes, texts for the user and details of file-system errors', () => {
  expect(text.getErrString({ originErr: { code: 7, message: 'x' } }, true)).toBe('ErrorCode: 7')
  expect(text.getMsgByNetErr({ data: { code: 3 }, message: 'm' })).toBe('{"code":3,"msg":"m","status":-1}')
  expect(text.getErrTextInMessage('else', 'a [one] b [two]')).toBe('one')
  expect(text.getErrTextInMessage('else', 'none')).toBe('else')
  expect(text.checkIsFseErr(new Error("EACCES: permission denied, open '/a b/c'"))).toMatchObject([
    true,
    { errType: 'EACCES: permission denied', action: 'open', filePath: '/a b/c' },
  ])
  expect(text.checkIsFseErr('ENOENT')).toEqual([false, { oriMsg: 'ENOENT', errType: 'ENOENT' }])
  const error = new DatabaseError(EDBError.DBM_NOT_INIT, 'm', { originErr: { code: 'E', message: 'o' } })
  expect([DatabaseError.getErrCode(error), DatabaseError.getErrMsg(error)]).toEqual([
    'DBM_NOT_INIT::E::',
    'm::o',
  ])
})
