import { shell } from '#shell/page'
import { DEFAULT_AVATAR } from '../../icons/pictures.ts'

interface AvatarProps {
  readonly address: string
  readonly className: string
}

/** A user's picture. Where it can't be had he looks like all who have none. */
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
