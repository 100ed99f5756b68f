import { isPictureType, MAX_BRAND_IMAGE_BYTES, type PictureType } from '../../shared/brands/records.ts'
import { sniffMime } from '../../shared/export/images.ts'
import { t } from '../../shared/i18n/index.ts'
import { base64ToBytes } from '../../shared/schema/index.ts'
import { readPngSize } from '../png-size.ts'
import { invalidInputError } from '../workspace/rules.ts'

interface Size {
  width: number
  height: number
}

/**
 * Maximum length of an image that arrives as base64 text. The text is a third longer than the bytes and may contain
 * line breaks.
 */
const MAX_BASE64_LENGTH = Math.ceil(MAX_BRAND_IMAGE_BYTES * 1.4)

export function decodeBase64Image(data: unknown): Uint8Array {
  if (typeof data !== 'string') throw invalidInputError(t("The picture isn't base64"))
  if (data.length > MAX_BASE64_LENGTH) throw invalidInputError(t('Pictures are at most 20 MB'))
  const text = data
    .replace(/^data:[^,]{0,200},/, '')
    .replace(/\s+/g, '')
    .replaceAll('-', '+')
    .replaceAll('_', '/')
  let bytes: Uint8Array
  try {
    bytes = base64ToBytes(text)
  } catch {
    throw invalidInputError(t("The picture isn't base64"))
  }
  if (bytes.length > MAX_BRAND_IMAGE_BYTES) throw invalidInputError(t('Pictures are at most 20 MB'))
  return bytes
}

/** Returns an image's type and size, or null if it isn't a valid PNG, JPEG or WebP image. */
export function readImageInfo(bytes: Uint8Array): (Size & { mime: PictureType }) | null {
  const mime = sniffMime(bytes)
  if (!isPictureType(mime)) return null
  const size = { 'image/png': readPngSize, 'image/jpeg': jpegSize, 'image/webp': webpSize }[mime](bytes)
  return size?.width && size.height ? { ...size, mime } : null
}

const dataViewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)

function jpegSize(bytes: Uint8Array): Size | null {
  const view = dataViewOf(bytes)
  for (let at = 2; at + 10 <= bytes.length; ) {
    if (bytes[at] !== 0xff) return null
    const marker = bytes[at + 1]!
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)
    if (isFrame) return { height: view.getUint16(at + 5), width: view.getUint16(at + 7) }
    // skip to the next marker: 0xFF is padding, some markers have no data, and all others are followed by the length of
    // their data
    if (marker === 0xff) at += 1
    else if (marker === 0xd8 || marker === 0x01 || (marker >= 0xd0 && marker <= 0xd7)) at += 2
    else at += 2 + view.getUint16(at + 2)
  }
  return null
}

function webpSize(bytes: Uint8Array): Size | null {
  if (bytes.length < 30) return null
  const view = dataViewOf(bytes)
  const low = (at: number) => view.getUint16(at, true)
  const name = String.fromCharCode(...bytes.subarray(12, 16))
  if (name === 'VP8X') {
    const side = (at: number) => low(at) + (bytes[at + 2]! << 16) + 1
    return { width: side(24), height: side(27) }
  }
  if (name === 'VP8L' && bytes[20] === 0x2f) {
    const bits = view.getUint32(21, true)
    return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 }
  }
  const isFrame = name === 'VP8 ' && bytes[23] === 0x9d && bytes[24] === 0x01 && bytes[25] === 0x2a
  return isFrame ? { width: low(26) & 0x3fff, height: low(28) & 0x3fff } : null
}
