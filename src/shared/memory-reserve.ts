/**
 * Memory that an editor page prepares while it waits for a file, so that a large document opens faster. The system
 * provides new memory only on first use and in small pieces, which takes longer than filling it with the document.
 */

/** Size in bytes, enough for a document of 60,000 layers and its indexes. */
const RESERVE_SIZE = 22 * 2 ** 20
/**
 * Minimum size of the first array that uses the reserve, in bytes. Small documents don't use it, because even a small
 * array would keep the whole reserve in memory.
 */
const MIN_FIRST_ARRAY = 2 * 2 ** 20
const PAGE = 4096

let reserve: ArrayBuffer | null = null
let usedBytes = 0

export function allocateMemoryReserve(): void {
  const bytes = new Uint8Array(RESERVE_SIZE)
  for (let at = 0; at < RESERVE_SIZE; at += PAGE) bytes[at] = 0
  reserve = bytes.buffer
  usedBytes = 0
}

/** Releases the unused rest of the reserve after the document has been opened. */
export function releaseMemoryReserve(): void {
  // frees the memory now; garbage collection might do it only minutes later
  if (usedBytes === 0) reserve?.transfer?.(0)
  reserve = null
}

interface ArrayKind<T> {
  new (length: number): T
  new (buffer: ArrayBuffer, offset: number, length: number): T
  readonly BYTES_PER_ELEMENT: number
}

/**
 * Returns an array of zeros, in the reserve if it fits. Never transfer its buffer to another thread, because other
 * arrays may share it.
 */
export function allocateLargeArray<T>(ArrayType: ArrayKind<T>, length: number): T {
  const size = Math.ceil((length * ArrayType.BYTES_PER_ELEMENT) / 8) * 8
  if (!reserve || usedBytes + size > RESERVE_SIZE || (usedBytes === 0 && size < MIN_FIRST_ARRAY))
    return new ArrayType(length)
  usedBytes += size
  return new ArrayType(reserve, usedBytes - size, length)
}
