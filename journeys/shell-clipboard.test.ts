import { setTimeout as wait } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { startDisplay } from './support/display.ts'
import { startShellForTest } from './support/shell.ts'
import { until } from './support/until.ts'

it('notices what another program copies, even after a restart of the browser', async context => {
  await using _display = await startDisplay(1000, 700, context)
  await using test = await startShellForTest({ headless: false })
  await using other = await startShellForTest({ headless: false })
  const { clipboard } = test.shell
  await test.open()
  await other.open()
  let changes = 0
  clipboard.onChange(() => changes++)
  const copied = async (text: string) => {
    await other.shell.clipboard.writeText(text)
    await until('the text', async () => (await clipboard.readText()) === text)
    // The report about the first text may come late. Wait for it, so that it isn't taken for the report about the
    // second text.
    await wait(500)
    const before = changes
    await other.shell.clipboard.writeText(`${text} more`)
    await until(`the change after "${text}"`, () => changes > before)
  }
  await copied('one')
  expect(await clipboard.readText(2)).toBe('on')

  const restarted = new Promise<void>(done => test.shell.once('browser-restarted', done))
  process.kill(test.browserPid(), 'SIGKILL')
  await restarted
  await copied('two')
})
