import { detectImageType, type ImageType } from './detect-file-type.ts'

export interface ImageInfo {
  mime: ImageType
  /** Width in pixels. */
  width: number
  /** Height in pixels. */
  height: number
}

/**
 * Returns the type and size of a PNG, JPEG, WebP or GIF file, read from its first bytes. Returns null for other files.
 */
export function readImageInfo(bytes: Uint8Array): ImageInfo | null {
  const mime = detectImageType(bytes)
  const size = mime && readImageSize(mime, bytes)
  return mime && size && size[0] > 0 && size[1] > 0 ? { mime, width: size[0], height: size[1] } : null
}

function readImageSize(mime: ImageType, bytes: Uint8Array): readonly [number, number] | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  switch (mime) {
    case 'image/png':
      return bytes.length >= 24 ? [view.getUint32(16), view.getUint32(20)] : null
    case 'image/gif':
      return bytes.length >= 10 ? [view.getUint16(6, true), view.getUint16(8, true)] : null
    case 'image/webp':
      return readWebpSize(view)
    default:
      return readJpegSize(view)
  }
}

function readJpegSize(view: DataView): readonly [number, number] | null {
  for (let at = 2; at + 9 <= view.byteLength; ) {
    if (view.getUint8(at) !== 0xff) return null
    const marker = view.getUint8(at + 1)
    // these markers start a frame, which has the image's size; the three exceptions in their range start tables
    const frame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
    if (frame) return [view.getUint16(at + 7), view.getUint16(at + 5)]
    const alone = marker === 0xff || marker === 1 || (marker >= 0xd0 && marker <= 0xd8)
    at += marker === 0xff ? 1 : alone ? 2 : 2 + view.getUint16(at + 2)
  }
  return null
}

function readWebpSize(view: DataView): readonly [number, number] | null {
  if (view.byteLength < 30) return null
  const low24 = (at: number) => view.getUint16(at, true) | (view.getUint8(at + 2) << 16)
  switch (view.getUint32(12)) {
    case 0x56503820: // "VP8 ": lossy compression
      return [view.getUint16(26, true) & 0x3fff, view.getUint16(28, true) & 0x3fff]
    case 0x5650384c: {
      // "VP8L": lossless compression
      const bits = view.getUint32(21, true)
      return [(bits & 0x3fff) + 1, ((bits >>> 14) & 0x3fff) + 1]
    }
    case 0x56503858: // "VP8X": extended format
      return [low24(24) + 1, low24(27) + 1]
    default:
      return null
  }
}
