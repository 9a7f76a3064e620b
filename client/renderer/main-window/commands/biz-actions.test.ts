import { afterEach, expect, it, vi } from 'vitest'
import { shell } from '#shell/page'
import { bizActions } from './biz-actions.ts'

afterEach(() => vi.restoreAllMocks())

it('files that are given again before their upload has begun go up once, and later again', async () => {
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
