/** How bytes differ from others: what lies between the same beginning and the same end. */
export interface Difference {
  /** The index of the others. */
  from: number
  start: number
  middle: Uint8Array
  end: number
  /**
   * A bit for each four bytes of the middle that differ: `middle` has only those. A point that leaves its path's box
   * moves all others in it, along one axis.
   */
  changed?: Uint8Array
}

const WORD = 4

/** Null when the two have little in common. */
export function differenceFrom(from: number, base: Uint8Array, bytes: Uint8Array): Difference | null {
  const most = Math.min(base.length, bytes.length)
  let start = 0
  while (start < most && base[start] === bytes[start]) start++
  start -= start % WORD
  let end = 0
  while (end < most - start && base[base.length - 1 - end] === bytes[bytes.length - 1 - end]) end++
  const middle = bytes.slice(start, bytes.length - end)
  const other = base.subarray(start, base.length - end)
  const words = other.length === middle.length ? changedWords(other, middle) : null
  const difference = { from, start, middle, end, ...words }
  return difference.middle.length < bytes.length / 2 ? difference : null
}

function changedWords(base: Uint8Array, bytes: Uint8Array): Pick<Difference, 'middle' | 'changed'> {
  const changed = new Uint8Array(Math.ceil(bytes.length / WORD / 8))
  const middle = new Uint8Array(bytes.length)
  let size = 0
  for (let at = 0, word = 0; at < bytes.length; at += WORD, word++) {
    const to = Math.min(at + WORD, bytes.length)
    let i = at
    while (i < to && base[i] === bytes[i]) i++
    if (i === to) continue
    changed[word >> 3]! |= 1 << (word & 7)
    for (i = at; i < to; i++) middle[size++] = bytes[i]!
  }
  return { middle: middle.slice(0, size), changed }
}

export function patched(base: Uint8Array, { start, middle, end, changed }: Difference): Uint8Array {
  if (!changed) {
    const bytes = new Uint8Array(start + middle.length + end)
    bytes.set(base.subarray(0, start))
    bytes.set(middle, start)
    bytes.set(base.subarray(base.length - end), start + middle.length)
    return bytes
  }
  const bytes = base.slice()
  const stop = bytes.length - end
  for (let at = start, word = 0, next = 0; at < stop; at += WORD, word++) {
    if (!(changed[word >> 3]! & (1 << (word & 7)))) continue
    for (let i = at; i < Math.min(at + WORD, stop); i++) bytes[i] = middle[next++]!
  }
  return bytes
}
