import type { DriveReply } from '#shared/request/index.ts'

export const ESaveForbidden = { WARNING: 'CREATE_WARNING', FORBIDDEN: 'CREATE_FORBIDDEN' } as const

interface ShareControl {
  readonly share_control?: { readonly create_forbidden?: string }
}

/** What the service says of the user's right to share, when it says something. */
export function pickShareControl({ metadata }: DriveReply): ShareControl {
  return metadata?.share_control ? { share_control: metadata.share_control } : {}
}
