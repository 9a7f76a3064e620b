import { renderToStaticMarkup } from 'react-dom/server'
import { expect, it, vi } from 'vitest'
import { deviceNames, newestFirst } from '../../api/received-files.ts'
import { withEmphasis } from './emphasis.tsx'
import { describeNotice, speedRemark } from './notice-types.ts'

const MIB = 1024 ** 2

it('shows all tags in a subtitle as text, except for emphasis', () => {
  const text = '发现 <em>3</em> 个<img src=x onerror=alert(1)>'
  expect(renderToStaticMarkup(withEmphasis(text))).toBe(
    '发现 <em>3</em> 个&lt;img src=x onerror=alert(1)&gt;',
  )
})

it("a notice shows the sender's own text, or the default text with the sender's values", () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const holderMap = { maxSpeed: '24MB' }
  expect(
    describeNotice({ type: 'speedupDownloadEndPrivilege', holderMap, content: undefined }),
  ).toMatchObject({
    title: '极速下载通道',
    content: 'SVIP极速通道试用结束，最高提速至 24MB/s',
  })
  const content = 'SVIP极速通道试用结束'
  expect(
    describeNotice({ type: 'speedupDownloadEndPrivilege', holderMap: { maxSpeed: '' }, content }),
  ).toMatchObject({ content })
  expect(warn).toHaveBeenCalledOnce()
  warn.mockRestore()
})

it.each([
  ['uploadFinish', 2 * MIB, '速度超快！超过 90% 的用户，平均速度 2MB/s'],
  ['uploadFinish', MIB / 2, ''],
  ['downloadFinish', 2 * MIB, ''],
  ['downloadFinish', 2.3 * MIB, '速度超快！超过 90% 的用户，平均速度 2.3MB/s'],
  ['backupFinish', 9 * MIB, ''],
] as const)('the speed remark for %s at %d bytes per second is "%s"', (type, speed, remark) => {
  expect(speedRemark({ type, speed })).toBe(remark)
})

it('names each device once, the latest first', () => {
  const from = (device_name: string, event_time: number) => ({ device_info: { device_name }, event_time })
  expect(deviceNames(newestFirst([from('手机', 1), from('平板', 2), from('手机', 3), from('', 4)]))).toBe(
    '手机、平板',
  )
})
