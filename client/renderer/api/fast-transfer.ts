import { ApiBase } from './api-base.ts'

export interface TransferFolder {
  pdir_fid: string
  pdir_name: string
}

const api = new ApiBase()

/** The drive folder that receives fast transfers. */
export async function getTransferParentDir(): Promise<TransferFolder> {
  return (
    await api.post<TransferFolder>('/1/clouddrive/transfer/upload/pdir', undefined, { needRetry: true })
  ).data
}
