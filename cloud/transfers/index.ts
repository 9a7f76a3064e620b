import type { Cloud } from '../core/cloud.ts'
import type { Files } from '../files/index.ts'
import type { Storage } from '../storage/index.ts'
import { Downloads } from './downloads.ts'
import { registerFolderListing } from './folder-listing.ts'
import { registerQuotaPage } from './quota-page.ts'
import { registerQuotas } from './quotas.ts'
import { registerSpeedTest } from './speed-test.ts'
import { Uploads } from './uploads.ts'

/** What the transfers offer to the other parts of the cloud. */
export interface Transfers {
  uploads: Uploads
  downloads: Downloads
}

export function registerTransfers(cloud: Cloud, files: Files, storage: Storage): Transfers {
  registerFolderListing(cloud, files)
  registerQuotas(cloud)
  registerQuotaPage(cloud)
  registerSpeedTest(cloud)
  return {
    uploads: new Uploads(cloud, files, storage),
    downloads: new Downloads(cloud, files, storage.lanes),
  }
}
