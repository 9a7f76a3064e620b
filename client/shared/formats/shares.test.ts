import { expect, it } from 'vitest'
import { envConfig } from '../env-config.ts'
import {
  buildSharePromoText,
  buildShareText,
  getShareDirection,
  getShareStatusText,
  getTransferShareState,
  type ShareRecord,
  titleOfShare,
} from './shares.ts'

const now = 1_700_000_000_000

it.each<{ why: string; share?: ShareRecord; text: string }>([
  { why: 'that never expires', share: { status: 1, expired_type: 1 }, text: '永久有效' },
  { why: 'that will expire', share: { status: 1, expired_type: 3 }, text: '分享中' },
  { why: 'that was refused', share: { status: 1, audit_status: 2 }, text: '传输内容违反用户协议' },
  {
    why: 'that has reached its download limit',
    share: { status: 2, dl_limit: 3, download_pv: 3 },
    text: '下载次数超限制，任务失效',
  },
  {
    why: 'that has expired and has no download limit (0)',
    share: { status: 2, dl_limit: 0, expired_at: now - 1 },
    text: '分享任务已到期，任务失效',
  },
  {
    why: 'that ended early and has no download limit (-1)',
    share: { status: 3, dl_limit: -1, expired_left: 5 },
    text: '任务已失效',
  },
  { why: 'that no longer exists', text: '任务已失效' },
])('a share $why has the status "$text"', ({ share, text }) => {
  expect(getShareStatusText(share, now)).toBe(text)
})

it('finds the state of a share in the transfer list, and whether the user sent or received it', () => {
  expect([0, 1, 2, 3, 4].map(status => getTransferShareState({ status }))).toEqual([
    'uploading',
    'normal',
    'shareSuspend',
    'uploadFail',
    'invalid',
  ])
  expect([undefined, {}, { is_owner: 1 }, { is_owner: 0 }].map(getShareDirection)).toEqual([
    'send',
    'send',
    'send',
    'receive',
  ])
})

it('builds the texts that the user copies to share a link', () => {
  const share = { title: '假期', pwd_id: 'abc', share_url: 'https://old.test/s/abc?from=x', passcode: 'k9' }
  expect(buildShareText(share)).toBe(
    `「假期」来自Vemlo网盘分享\n${envConfig.cloudPanUrl}/s/abc?from=x\n密码：k9`,
  )
  const promotion = buildSharePromoText(share, 'c1')
  expect(promotion).toMatch(
    /^我用Vemlo网盘分享了「假期」，点击链接即可保存。.*\n链接：https:\/\/old\.test\/s\/abc\?from=x&chkey=c1\n提取码：k9$/,
  )
  expect(buildSharePromoText(null)).toBe('')
})

it('the title of a share has no HTML escapes and no characters that reverse its text', () => {
  expect(titleOfShare({ title: 'A &lt; B\u202egpj.exe' })).toBe('A < Bgpj.exe')
})
