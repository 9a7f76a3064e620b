import { ICON_NAMES } from '#shared/file-types/icon-names.ts'
import { logPageView } from '#shared/tracking/index.ts'
import { shell } from '#shell/page'
import { startPage } from '../../../client/renderer/foundation/start-page.ts'
import { getIconPicture } from '../../../client/renderer/icons/pictures.ts'

localStorage.setItem('USER_INFO', JSON.stringify({ uid: 'u1', nickname: '小明', pus: 'secret' }))
const { name, deviceId, windowId } = startPage()
const account = localStorage.getItem('USER_INFO')
logPageView('HOME')

const icons = ICON_NAMES.map(icon => {
  const image = new Image(32, 32)
  image.src = getIconPicture(icon)
  return image.decode()
})
await Promise.all(icons)
await shell.call('seen', { name, deviceId, windowId, account, icons: icons.length })
throw new Error('nobody caught this')
