import { expect, it } from 'vitest'
import { getMemberPanel } from './member-panel.ts'

const HAS = '您当前享有以下特权'
const OFFER = '超级会员尊享40+项特权'

it.each([
  ['NORMAL', '', { banner: 'normal', rightsHint: OFFER, buyBtnText: '开通', first: '无限云收藏' }],
  ['VIP', '', { banner: 'vip', rightsHint: OFFER, buyBtnText: '开通', first: '无限云收藏' }],
  ['EXP_SVIP', '', { banner: 'normal', rightsHint: OFFER, buyBtnText: '开通', first: '无限云收藏' }],
  ['SUPER_VIP', '', { banner: 'svip', rightsHint: HAS, buyBtnText: '升级', first: '无限云收藏' }],
  ['Z_VIP', '', { banner: 'zvip', rightsHint: HAS, buyBtnText: '查看', first: '免排队' }],
  ['MINI_VIP', '', { banner: 'mvip', rightsHint: HAS, buyBtnText: '升级', first: '超速下载' }],
  ['NORMAL', 'FAST_SVIP', { banner: 'fastvip', rightsHint: HAS, buyBtnText: '查看', first: '无限传输' }],
  ['SUPER_VIP', 'FAST_SVIP', { banner: 'svip', rightsHint: HAS, buyBtnText: '升级', first: '无限云收藏' }],
])(
  'chooses the panel for a member of type "%s" with the fast membership "%s"',
  (member_type, fast, { first, ...shown }) => {
    const panel = getMemberPanel({ member_type, ...(fast && { fast_member_type: fast }) })
    expect(panel).toMatchObject(shown)
    expect(panel.rights[1]).toBe(first)
  },
)
