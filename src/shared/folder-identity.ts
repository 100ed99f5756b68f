/** Identifies a folder on disk, to distinguish it from copies of it. */
export interface FolderIdentity {
  computer: string
  path: string
  /** Inode number. A copy of the folder has another one. */
  ino: number
  /** Creation time in ms since 1970. A copy of the folder has another one. */
  born: number
}

/**
 * Whether `current` is still the recorded folder. The folder may have been moved, but a copy of it doesn't count. Some
 * disks change inode numbers or have no creation dates, so one of the two is enough if the device and the path are the
 * same.
 */
export const isSameFolder = (recorded: FolderIdentity, current: FolderIdentity): boolean =>
  (recorded.ino === current.ino && recorded.born === current.born) ||
  (recorded.computer === current.computer &&
    recorded.path === current.path &&
    (recorded.ino === current.ino || recorded.born === current.born))
