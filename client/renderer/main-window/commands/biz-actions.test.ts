import { afterEach, expect, it, vi } from 'vitest'
import { shell } from '#shell/page'
import { bizActions } from './biz-actions.ts'

afterEach(() => vi.restoreAllMocks())

it('files that are given again before their upload has begun go up once, and later again', async () => {
  const answers: (() => void)[] = []
  vi.spyOn(shell, 'call').mockImplementation(
    () => new Promise(resolve => answers.push(() => resolve([] as never))),
  )
  const upload = () => bizActions.bizUploadDirect({ pFid: '0', filePaths: ['/home/a'] })
  const soon = () => new Promise(resolve => setImmediate(resolve))
  const uploads = [upload(), upload()]
  await soon()
  expect(answers).toHaveLength(1)
  answers[0]!()
  await Promise.all(uploads)
  void upload()
  await soon()
  expect(answers).toHaveLength(2)
})
