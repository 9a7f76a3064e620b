import { startSignedIn } from '#journeys/support/main-window.ts'
import { zip } from '../../cloud/samples/documents.ts'

const UID = '1002'
declare const store: any
export async function bench(): Promise<void> {
  await using running = await startSignedIn({ uid: UID })
  const { main, cloud } = running
  const { tree, contents } = cloud.files
  const content = contents.add(
    await zip(Object.fromEntries(Array.from({ length: 2000 }, (_, i) => [`${i}.txt`, `${i}`]))),
  )
  const { fid } = tree.addFile(UID, { pdir_fid: '0', file_name: 'A.zip', content })
  await main.locator('[aria-label="刷新"]').click()
  await main.waitForSelector(`[data-row-key="${fid}"]`)
  for (let r = 0; r < 8; r++) {
    console.log(
      JSON.stringify(
        await main.evaluate(async fid => {
          const start = performance.now()
          const marks: any = {}
          const end = store.subscribe((state: any) => {
            marks[state.unzip.screen] ??= Math.round(performance.now() - start)
          })
          document.querySelector<HTMLElement>(`[data-row-key="${fid}"] [data-opens]`)!.click()
          marks.clicked = Math.round(performance.now() - start)
          const isThere = () =>
            document.querySelector('.unzip-open-modal .file-unzip-name')?.checkVisibility()
          while (!isThere()) await new Promise(requestAnimationFrame)
          marks.there = Math.round(performance.now() - start)
          await new Promise(done => requestAnimationFrame(() => setTimeout(done)))
          marks.painted = Math.round(performance.now() - start)
          end?.()
          return marks
        }, fid),
      ),
    )
    await main.locator('.unzip-open-modal .kit-dialog-close').click()
    await main.waitForSelector('.unzip-open-modal', { hidden: true })
  }
}
