import { invalidInputError } from './workspace/rules.ts'

const PNG_SIGNATURE = [137, 80, 78, 71, 13, 10, 26, 10]

/** Returns the width and height from a PNG's header, or null if the bytes aren't a PNG. */
export function readPngSize(bytes: Uint8Array): { width: number; height: number } | null {
  if (bytes.length < 24 || !PNG_SIGNATURE.every((byte, i) => bytes[i] === byte)) return null
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  // the first chunk of a PNG is always "IHDR", which contains the size
  if (view.getUint32(12) !== 0x49484452) return null
  return { width: view.getUint32(16), height: view.getUint32(20) }
}

const MAX_THUMBNAIL_WIDTH = 800
const MAX_THUMBNAIL_HEIGHT = 600

/** Returns a thumbnail's size. Throws if it isn't a PNG or is larger than allowed. */
export function requireThumbnailSize(png: unknown): { width: number; height: number } {
  if (!(png instanceof Uint8Array)) throw invalidInputError('a thumbnail is PNG bytes')
  const size = readPngSize(png)
  if (!size) throw invalidInputError('a thumbnail must be a PNG')
  if (size.width > MAX_THUMBNAIL_WIDTH || size.height > MAX_THUMBNAIL_HEIGHT) {
    throw invalidInputError(`a thumbnail fits inside ${MAX_THUMBNAIL_WIDTH}×${MAX_THUMBNAIL_HEIGHT}`)
  }
  return size
}
