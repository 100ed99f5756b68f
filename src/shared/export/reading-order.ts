interface Placed {
  readonly x: number
  readonly y: number
  readonly w: number
  readonly h: number
}

/**
 * Sorts frames into rows from top to bottom, and each row from left to right. Frames are in the same row if they
 * overlap vertically. Touching edges aren't enough.
 */
export function sortByReadingOrder<T extends Placed>(frames: readonly T[]): T[] {
  const rows: { top: number; bottom: number; frames: T[] }[] = []
  for (const frame of [...frames].sort((a, b) => a.y - b.y || a.x - b.x)) {
    const bottom = frame.y + frame.h
    const row = rows.find((r) => frame.y < r.bottom && bottom > r.top)
    if (row) {
      row.frames.push(frame)
      row.bottom = Math.max(row.bottom, bottom)
    } else rows.push({ top: frame.y, bottom, frames: [frame] })
  }
  return rows.flatMap((row) => row.frames.sort((a, b) => a.x - b.x))
}

/**
 * Sorts groups of frames, for example those of a section, by the position of the first frame in each group. The frames
 * of a group stay together.
 */
export function sortGroupsByReadingOrder<T extends Placed>(groups: readonly (readonly T[])[]): T[] {
  const byFirst = new Map(groups.flatMap((group) => (group[0] ? [[group[0], group]] : [])))
  return sortByReadingOrder([...byFirst.keys()]).flatMap((first) => byFirst.get(first)!)
}
