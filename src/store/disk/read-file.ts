import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import { readFile } from 'node:fs/promises'

/**
 * Files up to this many bytes are read synchronously, because switching to another thread and back would take longer.
 */
const SYNC_READ_BYTES = 4 * 1024 * 1024

/** Reads a file into a buffer that isn't shared with other data. */
export async function readFileBytes(path: string): Promise<Buffer> {
  const file = openSync(path, 'r')
  try {
    const { size } = fstatSync(file)
    if (size <= SYNC_READ_BYTES) {
      const bytes = Buffer.allocUnsafeSlow(size)
      let length = 0
      while (length < size) {
        const read = readSync(file, bytes, length, size - length, length)
        if (read === 0) break
        length += read
      }
      return length === size ? bytes : bytes.subarray(0, length)
    }
  } finally {
    closeSync(file)
  }
  return readFile(path)
}

/**
 * Returns the same bytes as a plain `Uint8Array`. The `slice` of Node.js's `Buffer` shares memory, while the standard
 * one copies.
 */
export const toPlainBytes = (bytes: Uint8Array): Uint8Array<ArrayBuffer> =>
  new Uint8Array(bytes.buffer as ArrayBuffer, bytes.byteOffset, bytes.byteLength)
