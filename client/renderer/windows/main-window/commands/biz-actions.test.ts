import { afterEach, expect, it, vi } from 'vitest'
import { shell } from '#shell/page'
import { bizActions } from './biz-actions.ts'

afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

it('uploads files only once if they are given twice before the upload has begun', async () => {
  const answers: (() => void)[] = []
  vi.spyOn(shell, 'call').mockImplementation(
    () => new Promise(resolve => answers.push(() => resolve([] as never))),
  )
  const upload = (...more: string[]) =>
    bizActions.bizUploadDirect({ pFid: '0', filePaths: ['/home/a', ...more] })
  const soon = () => new Promise(resolve => setImmediate(resolve))
  const uploads = [upload('/home/b'), upload('/home/b')]
  await soon()
  expect(answers).toHaveLength(1)
  uploads.push(upload('/home/c'))
  await soon()
  expect(answers).toHaveLength(2)
  for (const answer of answers) answer()
  await Promise.all(uploads)
  void upload('/home/b')
  await soon()
  expect(answers).toHaveLength(3)
})

it('a download asks for a folder if the disk with the default folder does not answer', async () => {
  vi.useFakeTimers()
  vi.spyOn(shell.files, 'exists').mockReturnValue(new Promise(() => {}))
  const downloadPosition = { enable: true, where: '/mnt/share' }
  const call = vi
    .spyOn(shell, 'call')
    .mockImplementation(async method =>
      method === 'user.getUserPreference' ? { downloadPosition } : [null, { canceled: true, filePaths: [] }],
    )
  const download = bizActions.bizDownload({ infos: [] })
  await vi.advanceTimersByTimeAsync(20_000)
  expect(call).toHaveBeenLastCalledWith('sys.showOpenDialog', expect.anything())
  expect(await download).toBeUndefined()
})
