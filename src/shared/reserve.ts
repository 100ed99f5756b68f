/**
 * Memory that the system has handed over already. It does that page by page at their first use, which takes longer than
 * all that a large document's opening writes into them; a page that waits for a file has the time for it.
 */

/** For a document of 60,000 layers with its indexes. */
const SIZE = 22 * 2 ** 20
/** The first array keeps all of the reserve alive: a small document isn't worth that. */
const LEAST_FIRST = 2 * 2 ** 20
const PAGE = 4096

let reserve: ArrayBuffer | null = null
let taken = 0

export function keepReserve(): void {
  const bytes = new Uint8Array(SIZE)
  for (let at = 0; at < SIZE; at += PAGE) bytes[at] = 0
  reserve = bytes.buffer
  taken = 0
}

/** The document is open: what it didn't take is of no more use. */
export function dropReserve(): void {
  // a garbage collection that would give it back may be minutes away
  if (taken === 0) reserve?.transfer?.(0)
  reserve = null
}

interface ArrayKind<T> {
  new (length: number): T
  new (buffer: ArrayBuffer, offset: number, length: number): T
  readonly BYTES_PER_ELEMENT: number
}

/** An array of zeros, from the reserve if it fits. Its buffer may hold others: never hand that to another thread. */
export function largeArray<T>(Kind: ArrayKind<T>, length: number): T {
  const size = Math.ceil((length * Kind.BYTES_PER_ELEMENT) / 8) * 8
  if (!reserve || taken + size > SIZE || (taken === 0 && size < LEAST_FIRST)) return new Kind(length)
  taken += size
  return new Kind(reserve, taken - size, length)
}
