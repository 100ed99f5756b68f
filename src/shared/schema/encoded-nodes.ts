import { ByteBuffer } from './buffer.ts'
import { decodeNodeChange } from './codec.generated.ts'
import { isDigit, type NodeIndex, NodeRows, POSITION_COLUMN, ROW_LENGTH, START_COLUMN } from './node-index.ts'
import type * as T from './types.generated.ts'

const ZERO = 48

/**
 * The nodes of an encoded document. Each one is decoded only when it is needed.
 * The index contains every node's id, type and parent, which is enough to build the tree. Indexing has also validated
 * the document, so decoding a node later can't fail. The bytes must not be changed afterwards.
 */
export class EncodedNodes extends NodeRows {
  readonly blobs: Uint8Array[]
  readonly derivedDataVersion: number | undefined
  readonly #numbered: Uint32Array
  readonly #buffer: ByteBuffer

  constructor(bytes: Uint8Array, { rows, numbered, blobs, derivedDataVersion }: NodeIndex) {
    super(rows)
    this.#buffer = new ByteBuffer(bytes)
    this.#numbered = numbered
    this.blobs = blobs ? readBlobViews(this.#buffer, blobs) : []
    this.derivedDataVersion = derivedDataVersion
  }

  positionKey(index: number): string | undefined {
    const start = this.rows[index * ROW_LENGTH + POSITION_COLUMN]
    if (start === 0) return undefined
    this.#buffer.position = start
    return this.#buffer.readString()
  }

  /** Finds the nodes whose name is `prefix` followed by an integer, such as "Frame 12". */
  findNumberedNames(prefix: string): { index: number; number: number }[] {
    const { data } = this.#buffer
    const wanted = new TextEncoder().encode(prefix)
    const all = this.#numbered
    const found: { index: number; number: number }[] = []
    for (let k = 0; k < all.length; k += 2) {
      const start = all[k + 1]
      let at = 0
      while (at < wanted.length && data[start + at] === wanted[at]) at++
      if (at < wanted.length) continue
      let number = 0
      for (; isDigit(data[start + at]); at++) number = number * 10 + data[start + at] - ZERO
      if (data[start + at] === 0) found.push({ index: all[k], number })
    }
    return found
  }

  /** Decodes a node, with the same result as `decodeMessage`. Returns a new object each time. */
  decode(index: number): T.NodeChange {
    this.#buffer.position = this.rows[index * ROW_LENGTH + START_COLUMN]
    return decodeNodeChange(this.#buffer)
  }
}

/** Returns the blobs as views of the document's bytes, without copying them. */
function readBlobViews(buffer: ByteBuffer, start: number): Uint8Array[] {
  buffer.position = start
  return Array.from({ length: buffer.readUint() }, () => {
    const length = buffer.readUint()
    buffer.position += length
    return buffer.data.subarray(buffer.position - length, buffer.position)
  })
}
