import { detectImageType } from '../media/detect-file-type.ts'

export const ICON_MAX_BYTES = 1_048_576
/** The width and height of icons in pixels. Images are cropped to a square around their centre. */
export const ICON_SIZE = 256
export const ICON_ACCEPT = 'image/png,image/jpeg,image/webp,image/gif'
export const ICON_URL = /^\/icons\/[A-Za-z0-9_-]{1,64}\/[0-9a-f]{40}$/
export const THUMBNAIL_URL = /^\/files\/[A-Za-z0-9_-]{1,64}\/thumbnail(\?v=\d{1,16})?$/

export function sniffMime(bytes: Uint8Array, fallback?: string): string {
  return detectImageType(bytes) ?? (fallback || 'application/octet-stream')
}

/** How many bytes are converted at a time. Passing all of them as arguments of one call would overflow the stack. */
const BYTES_PER_CALL = 32_768

export function bytesToDataUrl(bytes: Uint8Array, mime: string): string {
  let text = ''
  for (let at = 0; at < bytes.length; at += BYTES_PER_CALL) {
    text += String.fromCharCode(...bytes.subarray(at, at + BYTES_PER_CALL))
  }
  return `data:${mime};base64,${btoa(text)}`
}
