import { GONE_CODES } from '../enumeration/error-codes.ts'
import { envConfig } from '../env-config.ts'
import { tryDriveRequest } from '../request/drive-request.ts'

/**
 * Whether the remembered upload folder can still take files. `levels` is its path, the top folder first. If the service
 * can't be reached, the result is true.
 */
export async function checkUploadPosition(levels: readonly { readonly fid: string }[]): Promise<boolean> {
  const last = levels.at(-1)
  if (!last) return false
  const [error, reply] = await tryDriveRequest<{ status?: number } | undefined>({
    url: `${envConfig.cloudDriveUrl}/1/clouddrive/file/info`,
    params: { fid: last.fid, _fetch_full_path: 0 },
    retry: 2,
  })
  if (!error) return reply.data?.status === 1
  console.log('checkUploadPosition error:', error.message)
  return !GONE_CODES.includes(error.code)
}
