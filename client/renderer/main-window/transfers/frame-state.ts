import { throttle } from '#shared/throttle.ts'
import { store } from '../../store/index.ts'
import { downloadNotifier, uploadNotifier } from '../../store/transfer-notices.ts'
import { provideToFrame } from '../frame-parts.ts'

/** The siders count the tasks on every screen, and the notices wait until all have come to rest. */
export function followTransfers(): void {
  store.subscribe(({ uploadTask, downloadTask }, before) => {
    if (uploadTask === before.uploadTask && downloadTask === before.downloadTask) return
    if (uploadTask.tasks !== before.uploadTask.tasks) uploadNotifier.updateStatus(uploadTask.tasks)
    if (downloadTask.tasks !== before.downloadTask.tasks) downloadNotifier.updateStatus(downloadTask.tasks)
    tellFrame()
  })
}

// Nobody reads numbers that change six times a second.
const FRAME_MS = 500
let told = ''

const tellFrame = throttle(() => {
  const { uploadTask, downloadTask } = store.getState()
  const count = uploadTask.tasks.length + downloadTask.tasks.length
  const transportCounts = {
    upload: uploadTask.tasks.length + uploadTask.completeTasks.length,
    download: downloadTask.tasks.length + downloadTask.completeTasks.length,
  }
  const transport = uploadTask.running || downloadTask.running ? { count } : undefined
  const news = JSON.stringify([transportCounts, transport])
  if (news === told) return
  told = news
  provideToFrame({ running: { transport }, transportCounts })
}, FRAME_MS)
