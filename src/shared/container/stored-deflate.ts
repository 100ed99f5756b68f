// Writes and reads deflate streams that contain only uncompressed blocks. This needs no compression library,
// and every inflater can read the result.

const BLOCK = 65535

/**
 * Splits the input into blocks of at most 65,535 bytes, each behind a 5-byte header.
 */
export function deflateRawStored(bytes: Uint8Array): Uint8Array {
  // Empty input still gets one block, because a stream has to end with a block marked as last.
  const blocks = Math.max(1, Math.ceil(bytes.length / BLOCK))
  const result = new Uint8Array(bytes.length + blocks * 5)
  for (let i = 0, at = 0; i < blocks; i++) {
    const block = bytes.subarray(i * BLOCK, (i + 1) * BLOCK)
    // Flips all 16 bits of the length: 3 becomes 0xfffc.
    const inverse = block.length ^ BLOCK
    // The typed array keeps only the low 8 bits of each number, so the lengths need no masking.
    result.set([i === blocks - 1 ? 1 : 0, block.length, block.length >> 8, inverse, inverse >> 8], at)
    result.set(block, at + 5)
    at += 5 + block.length
  }
  return result
}

export function inflateRawStored(bytes: Uint8Array): Uint8Array {
  const blocks: Uint8Array[] = []
  let size = 0
  for (let at = 0, last = false; !last; ) {
    if (bytes.length - at < 5) throw new Error('truncated stored block')
    // Bits 1 and 2 hold the block type, which is 0 for stored data.
    if (bytes[at] & 6) throw new Error('a compressed deflate block')
    const length = bytes[at + 1] | (bytes[at + 2] << 8)
    if ((length ^ BLOCK) !== (bytes[at + 3] | (bytes[at + 4] << 8))) throw new Error('a damaged stored block')
    last = (bytes[at] & 1) === 1
    at += 5
    if (bytes.length - at < length) throw new Error('truncated stored block')
    // These are views. The bytes are copied once, when the total size is known.
    blocks.push(bytes.subarray(at, at + length))
    size += length
    at += length
  }
  const result = new Uint8Array(size)
  for (let i = 0, at = 0; i < blocks.length; at += blocks[i++].length) result.set(blocks[i], at)
  return result
}
