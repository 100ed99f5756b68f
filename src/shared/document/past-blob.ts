/** How the bytes differ from others: what lies between the same beginning and the same end. */
export interface Difference {
  /** The index of the others. */
  from: number
  start: number
  middle: Uint8Array
  end: number
}

/** Null when the two have little in common. */
export function differenceFrom(from: number, base: Uint8Array, bytes: Uint8Array): Difference | null {
  const most = Math.min(base.length, bytes.length)
  let start = 0
  while (start < most && base[start] === bytes[start]) start++
  let end = 0
  while (end < most - start && base[base.length - 1 - end] === bytes[bytes.length - 1 - end]) end++
  if (start + end < bytes.length / 2) return null
  return { from, start, middle: bytes.slice(start, bytes.length - end), end }
}

export function patched(base: Uint8Array, { start, middle, end }: Difference): Uint8Array {
  const bytes = new Uint8Array(start + middle.length + end)
  bytes.set(base.subarray(0, start))
  bytes.set(middle, start)
  bytes.set(base.subarray(base.length - end), start + middle.length)
  return bytes
}
