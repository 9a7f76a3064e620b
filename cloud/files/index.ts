import type { Cloud } from '../core/cloud.ts'
import { registerArchives } from './archives.ts'
import { registerChanging } from './changing.ts'
import { driveFile } from './drive-file.ts'
import type { Files } from './files.ts'
import { registerListing } from './listing.ts'
import { PictureAddresses } from './picture-addresses.ts'
import { registerPictures } from './pictures.ts'
import { registerRecent } from './recent.ts'
import { RecentRecords } from './recent-records.ts'
import { registerRecycleBin } from './recycle-bin.ts'
import { RecycledRecords } from './recycled-records.ts'
import { registerSearch } from './search.ts'
import { registerSeries } from './series.ts'
import { Studio } from './studio.ts'
import { FileTree } from './tree.ts'
import { TreeWriter } from './tree-writer.ts'
import { registerViewer } from './viewer.ts'

export type { Content, Fingerprint } from './contents.ts'
export { type FileRow, ROOT, ServiceFolder } from './file-row.ts'
export type { Files } from './files.ts'

export function registerFiles(cloud: Cloud): Files {
  const writer = new TreeWriter(cloud)
  const tree = new FileTree(cloud, writer)
  const addresses = new PictureAddresses(cloud)
  const files: Files = {
    tree,
    contents: tree.contents,
    recycled: new RecycledRecords(cloud, tree, writer),
    recent: new RecentRecords(cloud),
    describe: row => driveFile(row, addresses),
  }
  cloud.onSeed(() => tree.contents.clear())

  const studio = new Studio()
  cloud.onClose(() => studio.close())
  for (const kind of ['landscape', 'song', 'film']) {
    tree.contents.onRecipe(kind, {
      make: (recipe, size, file) => studio.do({ kind: 'make', recipe, size, file }),
    })
  }
  registerListing(cloud, files)
  registerSearch(cloud, files)
  registerChanging(cloud, files)
  registerRecycleBin(cloud, files)
  registerRecent(cloud, files)
  registerSeries(cloud, files)
  registerArchives(cloud, files)
  registerViewer(cloud, files)
  registerPictures(cloud, files, addresses, studio)
  return files
}
