import { expect, it } from 'vitest'
import { ETaskNodeType, ETaskStatus, ETaskType } from '#shared/enumeration.ts'
import type { TaskRecord } from '#shared/transfers/records.ts'
import { startSignedIn } from './support/main-window.ts'
import { until } from './support/until.ts'

/** The nth file that finished. */
const finished = (number: number) =>
  ({
    id: `task-${number}`,
    pid: '',
    name: `IMG_${number}.jpg`,
    size: 1024,
    progress: 100,
    status: ETaskStatus.FINISH,
    nodeType: ETaskNodeType.FILE,
    taskType: ETaskType.UPLOAD,
    createTime: number,
    finishTime: number,
    updateTime: number,
  }) as TaskRecord
const finishedFrom = (first: number, count: number) =>
  Array.from({ length: count }, (_, index) => finished(first + index))

it('the visible rows stay in their place while finished files are added above them', async () => {
  await using running = await startSignedIn()
  const { main } = running
  /** The row at the upper edge, and how far it is cut off. */
  const firstRow = () =>
    main.evaluate(() => {
      const { top } = document.querySelector('.task-list-container')!.getBoundingClientRect()
      const row = [...document.querySelectorAll('.task-item')].find(
        row => row.getBoundingClientRect().bottom > top,
      )!
      return [row.querySelector('.task-name-text')!.textContent, row.getBoundingClientRect().top - top]
    })
  const scrollTo = (top: number) =>
    main.evaluate(top => {
      document.querySelector('.task-list-container')!.scrollTop = top
    }, top)
  const add = (changed: readonly TaskRecord[]) =>
    main.evaluate(
      changed => store.dispatch.uploadTask.updateTasks({ changed, removed: [], running: true }),
      changed,
    )

  await until('the engine', () => main.evaluate(() => store.getState().uploadTask.joined))
  await main.evaluate(
    records => {
      store.dispatch.uploadTask.setTasks(records)
      store.dispatch.uploadTask.changeTab('complete')
      location.hash = '#/transport/upload'
    },
    finishedFrom(1, 2000),
  )
  await main.waitForSelector('.task-item')
  await add([finished(2001)])
  await until('the new row', async () => (await firstRow())[0] === 'IMG_2001.jpg')

  await scrollTo(48 * 500 + 10)
  await until('the rows at the new place', async () => (await firstRow())[0] === 'IMG_1501.jpg')
  for (let first = 2002; first < 2200; first += 40) {
    await add(finishedFrom(first, 40))
    await until('the new rows', () =>
      main.$eval('.panel-tab:last-child', (tab, count) => tab.textContent === `已完成${count}`, first + 39),
    )
    expect(await firstRow()).toEqual(['IMG_1501.jpg', -10])
  }

  await main.evaluate(
    tasks =>
      store.dispatch.uploadTask.setDetailTask({ id: 'folder', name: '照片', total: 9, from: 0, tasks }),
    finishedFrom(1, 9),
  )
  await until('the folder', async () => (await firstRow())[0] === 'IMG_1.jpg')
  await main.locator('.text-title::-p-text(已完成任务)').click()
  await until('the same rows as before', async () => (await firstRow())[0] === 'IMG_1501.jpg')
})
