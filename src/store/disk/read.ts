import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import { readFile } from 'node:fs/promises'

/** Bytes that are read at once: the way to another thread and back takes longer than reading them. */
const AT_ONCE = 4 * 1024 * 1024

/** A file's bytes in a buffer of their own. */
export async function readWhole(path: string): Promise<Buffer> {
  const file = openSync(path, 'r')
  try {
    const { size } = fstatSync(file)
    if (size <= AT_ONCE) {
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

/** The same bytes without Node.js's own methods: its `slice` shares memory where the standard one copies. */
export const plainBytes = (bytes: Uint8Array): Uint8Array<ArrayBuffer> =>
  new Uint8Array(bytes.buffer as ArrayBuffer, bytes.byteOffset, bytes.byteLength)
