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
 * Whether a folder is still the recorded one, even if it was moved, and not a copy of it. Some disks change inode
 * numbers or have no creation dates, so one of the two is enough if device and path are the same.
 */
export const isSameFolder = (recorded: FolderIdentity, current: FolderIdentity): boolean =>
  (recorded.ino === current.ino && recorded.born === current.born) ||
  (recorded.computer === current.computer &&
    recorded.path === current.path &&
    (recorded.ino === current.ino || recorded.born === current.born))
