import type { DriveReply } from '#shared/request/index.ts'

export const ESaveForbidden = { WARNING: 'CREATE_WARNING', FORBIDDEN: 'CREATE_FORBIDDEN' } as const

interface ShareControl {
  readonly share_control?: { readonly create_forbidden?: string }
}

/**
 * Returns the service's rule on whether the user may share files. The result is empty if the reply contains no rule.
 */
export function pickShareControl({ metadata }: DriveReply): ShareControl {
  return metadata?.share_control ? { share_control: metadata.share_control } : {}
}
