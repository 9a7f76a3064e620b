import { shell } from '#shell/page'

/** Where it is missing, nothing is shown: an empty box would stand there. */
export async function hasPicture(address: string | undefined): Promise<boolean> {
  if (!address) return false
  const picture = new Image()
  picture.src = shell.pictureUrl(address)
  return picture.decode().then(
    () => true,
    () => false,
  )
}
