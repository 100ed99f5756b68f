/**
 * The difference between a blob and an earlier stored one. Both start and end with the same bytes, and only the middle
 * differs.
 */
export interface BlobDifference {
  /** Index of the earlier blob with which this one is compared. */
  from: number
  /** How many bytes at the beginning are the same. */
  start: number
  middle: Uint8Array
  /** How many bytes at the end are the same. */
  end: number
  /**
   * One bit for each 4 bytes of the middle part, which is set if they differ. `middle` then contains only these bytes.
   * That saves space for paths: moving a point beyond the path's box changes the coordinates of all points, but only
   * along one axis.
   */
  changed?: Uint8Array
}

const WORD_BYTES = 4

/**
 * Returns how `newBytes` differ from `base`, which is the blob with the index `baseIndex`. Returns null if less than
 * half of the bytes are the same, as storing the difference would save little.
 */
export function computeDifferenceIfSmall(
  baseIndex: number,
  base: Uint8Array,
  newBytes: Uint8Array,
): BlobDifference | null {
  const most = Math.min(base.length, newBytes.length)
  let start = 0
  while (start < most && base[start] === newBytes[start]) start++
  start -= start % WORD_BYTES
  let end = 0
  while (end < most - start && base[base.length - 1 - end] === newBytes[newBytes.length - 1 - end]) end++
  const middle = newBytes.slice(start, newBytes.length - end)
  const other = base.subarray(start, base.length - end)
  const words = other.length === middle.length ? pickChangedWords(other, middle) : null
  const difference = { from: baseIndex, start, middle, end, ...words }
  return difference.middle.length < newBytes.length / 2 ? difference : null
}

function pickChangedWords(
  base: Uint8Array,
  newBytes: Uint8Array,
): Pick<BlobDifference, 'middle' | 'changed'> {
  const changed = new Uint8Array(Math.ceil(newBytes.length / WORD_BYTES / 8))
  const middle = new Uint8Array(newBytes.length)
  let size = 0
  for (let at = 0, word = 0; at < newBytes.length; at += WORD_BYTES, word++) {
    const to = Math.min(at + WORD_BYTES, newBytes.length)
    let i = at
    while (i < to && base[i] === newBytes[i]) i++
    if (i === to) continue
    changed[word >> 3]! |= 1 << (word & 7)
    for (i = at; i < to; i++) middle[size++] = newBytes[i]!
  }
  return { middle: middle.slice(0, size), changed }
}

/** Restores a blob from another blob (`base`) and the difference between the two. */
export function applyDifference(
  base: Uint8Array,
  { start, middle, end, changed }: BlobDifference,
): Uint8Array {
  if (!changed) {
    const bytes = new Uint8Array(start + middle.length + end)
    bytes.set(base.subarray(0, start))
    bytes.set(middle, start)
    bytes.set(base.subarray(base.length - end), start + middle.length)
    return bytes
  }
  const bytes = base.slice()
  const stop = bytes.length - end
  for (let at = start, word = 0, next = 0; at < stop; at += WORD_BYTES, word++) {
    if (!(changed[word >> 3]! & (1 << (word & 7)))) continue
    for (let i = at; i < Math.min(at + WORD_BYTES, stop); i++) bytes[i] = middle[next++]!
  }
  return bytes
}
