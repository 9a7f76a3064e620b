import { shell } from '#shell/page'

/** Whether the picture can be loaded. Otherwise the activity isn't shown, since only an empty box would appear. */
export async function hasPicture(address: string | undefined): Promise<boolean> {
  if (!address) return false
  const picture = new Image()
  picture.src = shell.pictureUrl(address)
  return picture.decode().then(
    () => true,
    () => false,
  )
}
