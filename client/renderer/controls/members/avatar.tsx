import { shell } from '#shell/page'
import { DEFAULT_AVATAR } from '../../icons/pictures.ts'

interface AvatarProps {
  readonly address: string
  readonly className: string
}

/** A user's picture. If it can't be loaded, a default picture is shown. */
export function Avatar({ address, className }: AvatarProps) {
  return (
    <img
      className={className}
      src={/^https?:/.test(address) ? shell.pictureUrl(address) : address}
      alt=""
      onError={({ currentTarget }) => {
        currentTarget.src = DEFAULT_AVATAR
      }}
    />
  )
}
