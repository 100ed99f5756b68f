/** Where a folder stands. */
export interface FolderPlace {
  computer: string
  path: string
  /** Of the folder itself; a copy has others. */
  ino: number
  born: number
}

/** Whether a folder still stands where it did, perhaps under another name. Some disks number their folders anew, or know no date. */
export const isSamePlace = (known: FolderPlace, here: FolderPlace): boolean =>
  (known.ino === here.ino && known.born === here.born) ||
  (known.computer === here.computer &&
    known.path === here.path &&
    (known.ino === here.ino || known.born === here.born))
