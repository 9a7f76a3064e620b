import { extname } from 'node:path'
import { FILE_EXTENSIONS } from '#shared/file-types/extensions.ts'
import { getIconNameOfType } from '#shared/file-types/icon-names.ts'
import { getFileTypeKey } from '#shared/file-types/type-key.ts'

const NAMES = 100_000
const GOAL_MS = 100
const ROUNDS = 5

/**
 * Measures how long it takes to find the kinds and icons of 100,000 drive files, compared with only cutting off their
 * extensions.
 */
export async function bench(): Promise<void> {
  const extensions = [...Object.values(FILE_EXTENSIONS).flat(), 'unknown']
  const files = Array.from({ length: NAMES }, (_, index) => ({
    file_type: 1,
    file_name: `第${index}个文件 ${index * 7}.${extensions[index % extensions.length]!.toUpperCase()}`,
    category: 6,
    format_type: 'application/octet-stream',
  }))
  const ours = best(
    () => files.filter(file => getIconNameOfType(getFileTypeKey(file)) !== 'file-unknown').length,
  )
  const node = best(() => files.filter(file => extname(file.file_name).toLowerCase() !== '.unknown').length)
  console.log(`Kind and icon of ${NAMES} files: ${ours.toFixed(1)} ms (goal ${GOAL_MS} ms)`)
  console.log(`  Node.js, extension only:      ${node.toFixed(1)} ms`)
}

function best(work: () => number): number {
  const times = Array.from({ length: ROUNDS }, () => {
    const start = performance.now()
    if (work() === 0) throw new Error('No file was recognised')
    return performance.now() - start
  })
  return Math.min(...times)
}
