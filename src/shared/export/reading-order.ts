interface Placed {
  readonly x: number
  readonly y: number
  readonly w: number
  readonly h: number
}

/** Rows from the top, each from left to right; frames that only touch don't share a row. */
export function readingOrder<T extends Placed>(frames: readonly T[]): T[] {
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

/** The same where frames belong together, as a section's do: each group is read whole, from where its first one lies. */
export function groupsInOrder<T extends Placed>(groups: readonly (readonly T[])[]): T[] {
  const byFirst = new Map(groups.flatMap((group) => (group[0] ? [[group[0], group]] : [])))
  return readingOrder([...byFirst.keys()]).flatMap((first) => byFirst.get(first)!)
}
