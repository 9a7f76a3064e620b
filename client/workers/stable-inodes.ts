/**
 * File systems where a file always keeps its inode number: ext, XFS, Btrfs, F2FS, tmpfs, and overlays of these. On
 * others, such as FAT, the number can change.
 */
export const STABLE_INODE_DISKS: readonly number[] = [
  ...[0xef53, 0x58465342, 0x9123683e, 0xf2f52010],
  ...[0x01021994, 0x794c7630],
]
