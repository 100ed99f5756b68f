import { thumbHashToRGBA as decode, rgbaToThumbHash as encode } from 'thumbhash'
import { placeholderHasAlpha } from '../../../shared/look/image-placement.ts'
import { base64ToBytes } from '../../../shared/schema/index.ts'

/**
 * Creates and reads thumb hashes. A thumb hash is a few dozen bytes that describe a blurred version of an image, which
 * is shown as a placeholder until the image has loaded.
 */

/** The longest side of an image from which a thumb hash can be created, in px. */
export const THUMBHASH_MAX_INPUT = 100
const HEADER_BYTES = 5

export function rgbaToThumbHash(w: number, h: number, rgba: Uint8Array | Uint8ClampedArray): Uint8Array {
  if (!(w >= 1 && h >= 1) || rgba.length < w * h * 4) throw new Error('rgbaToThumbHash: bad input')
  return encode(w, h, rgba)
}

export interface BlurredImage {
  w: number
  h: number
  rgba: Uint8Array
}

export function thumbHashToRGBA(hash: Uint8Array): BlurredImage {
  if (hash.length < HEADER_BYTES) throw new Error('thumbHashToRGBA: not a ThumbHash')
  return decode(hash)
}

/** Decodes a thumb hash to an image whose colours are multiplied by alpha, as the engine expects them. */
export function thumbHashToPremultipliedRGBA(hash: Uint8Array): BlurredImage {
  const placeholder = thumbHashToRGBA(hash)
  const { rgba } = placeholder
  if (!placeholderHasAlpha(hash)) return placeholder
  for (let i = 0; i < rgba.length; i += 4) {
    const alpha = rgba[i + 3] as number
    if (alpha === 255) continue
    for (let c = i; c < i + 3; c++) rgba[c] = Math.floor(((rgba[c] as number) * alpha + 127) / 255)
  }
  return placeholder
}

/**
 * Converts a thumb hash to bytes. It may be given as bytes, a list of numbers or base64; the result is null for
 * anything else.
 */
export function toThumbHashBytes(value: unknown): Uint8Array | null {
  let bytes: Uint8Array | null = null
  if (value instanceof Uint8Array) bytes = value
  else if (Array.isArray(value))
    bytes = value.every((v) => typeof v === 'number') ? Uint8Array.from(value) : null
  else if (typeof value === 'string') {
    try {
      bytes = base64ToBytes(value)
    } catch {
      return null
    }
  }
  return bytes?.length ? bytes : null
}

export interface ImagePreviews {
  thumbHash?: Uint8Array | null
  thumbnail?: { hash: string; width?: number; height?: number } | null
}

const BLOB_ID = /^[0-9a-f]{40}$/i

/** Converts an image's hash from 40 hexadecimal digits to 20 bytes. */
export const hashToBytes = (hex: string): number[] =>
  Array.from({ length: 20 }, (_, i) => Number.parseInt(hex.slice(i * 2, i * 2 + 2), 16))

/**
 * Converts an image's hash from text or bytes to 40 lower-case hexadecimal digits. Returns undefined if it isn't a
 * valid hash.
 */
export function normalizeImageHash(raw: unknown): string | undefined {
  if (typeof raw === 'string') return BLOB_ID.test(raw) ? raw.toLowerCase() : undefined
  if ((!Array.isArray(raw) && !(raw instanceof Uint8Array)) || raw.length !== 20) return undefined
  return Array.from(raw as ArrayLike<number>, (byte) => (byte & 255).toString(16).padStart(2, '0')).join('')
}

/** Returns the fields with which a paint shows a placeholder until its image has loaded. */
export function placeholderFields({ thumbHash, thumbnail }: ImagePreviews): {
  thumbHash?: number[]
  imageThumbnail?: { hash: number[] }
} {
  return {
    ...(thumbHash?.length ? { thumbHash: [...thumbHash] } : {}),
    ...(thumbnail && BLOB_ID.test(thumbnail.hash)
      ? { imageThumbnail: { hash: hashToBytes(thumbnail.hash) } }
      : {}),
  }
}
