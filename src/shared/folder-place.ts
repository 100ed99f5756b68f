/** Identifies a folder on disk, to distinguish it from copies of it. */
export interface FolderPlace {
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
export const isSamePlace = (known: FolderPlace, here: FolderPlace): boolean =>
  (known.ino === here.ino && known.born === here.born) ||
  (known.computer === here.computer &&
    known.path === here.path &&
    (known.ino === here.ino || known.born === here.born))
