import type { Cloud } from '../core/cloud.ts'
import type { Files } from '../files/index.ts'
import type { Transfers } from '../transfers/index.ts'
import { registerOwnShares } from './own-shares.ts'
import { registerPacking } from './packing.ts'
import { sampleShares } from './samples.ts'
import { registerSharePage } from './share-page.ts'
import { type Share, Shares } from './shares.ts'
import { registerShareWebPages } from './web-pages.ts'

export function registerSharing(cloud: Cloud, files: Files, transfers: Transfers): void {
  const shares = new Shares(cloud, files)
  registerOwnShares(cloud, files, shares)
  registerSharePage(cloud, files, shares)
  registerPacking(cloud, files, transfers, shares)
  registerShareWebPages(cloud, shares)
  cloud.onSeed(seed => {
    if (seed === 'default') sampleShares(cloud, files, shares)
  })

  /** All shares, for testers. With `uid`, only the shares of this user. */
  cloud.control('GET /shares', ({ query }) =>
    cloud.db
      .all<Share>(
        'SELECT * FROM shares WHERE uid = ?1 OR ?1 IS NULL ORDER BY created_at DESC LIMIT 200',
        query['uid'] ?? null,
      )
      .map(share => ({ ...share, status: shares.status(share), share_url: shares.url(share) })),
  )
}
