import { crc32 } from '../container/crc32.ts'

/** Creates a chunk of a PNG file, with its length, type and checksum. */
export function createPngChunk(type: string, data: Uint8Array): Uint8Array<ArrayBuffer> {
  const chunk = new Uint8Array(data.length + 12)
  const fields = new DataView(chunk.buffer)
  fields.setUint32(0, data.length)
  for (let i = 0; i < 4; i++) chunk[4 + i] = type.charCodeAt(i)
  chunk.set(data, 8)
  fields.setUint32(data.length + 8, crc32(chunk.subarray(4, data.length + 8)))
  return chunk
}
