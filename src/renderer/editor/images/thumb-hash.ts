import { thumbHashToRGBA as decode, rgbaToThumbHash as encode } from 'thumbhash'
import { hasAlpha } from '../../../shared/look/image-map.ts'
import { base64ToBytes } from '../../../shared/schema/index.ts'

/** The placeholder of a picture: a few dozen bytes that draw a blur of it at once. */

/** The encoder takes pictures up to this size. */
export const THUMBHASH_MAX_INPUT = 100
const HEADER_BYTES = 5

export function rgbaToThumbHash(w: number, h: number, rgba: Uint8Array | Uint8ClampedArray): Uint8Array {
  if (!(w >= 1 && h >= 1) || rgba.length < w * h * 4) throw new Error('rgbaToThumbHash: bad input')
  return encode(w, h, rgba)
}

export interface Placeholder {
  w: number
  h: number
  rgba: Uint8Array
}

export function thumbHashToRGBA(hash: Uint8Array): Placeholder {
  if (hash.length < HEADER_BYTES) throw new Error('thumbHashToRGBA: not a ThumbHash')
  return decode(hash)
}

/** The form the engine takes: colours multiplied by their alpha. */
export function thumbHashToPremultipliedRGBA(hash: Uint8Array): Placeholder {
  const placeholder = thumbHashToRGBA(hash)
  const { rgba } = placeholder
  if (!hasAlpha(hash)) return placeholder
  for (let i = 0; i < rgba.length; i += 4) {
    const alpha = rgba[i + 3] as number
    if (alpha === 255) continue
    for (let c = i; c < i + 3; c++) rgba[c] = Math.floor(((rgba[c] as number) * alpha + 127) / 255)
  }
  return placeholder
}

/** The bytes of a hash in whatever form a request carries it; null for anything else. */
export function thumbHashBytes(value: unknown): Uint8Array | null {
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

export interface Progressive {
  thumbHash?: Uint8Array | null
  thumbnail?: { hash: string; width?: number; height?: number } | null
}

const BLOB_ID = /^[0-9a-f]{40}$/i

/** A blob id of 40 hexadecimal digits as its 20 bytes. */
export const hashBytes = (hex: string): number[] =>
  Array.from({ length: 20 }, (_, i) => Number.parseInt(hex.slice(i * 2, i * 2 + 2), 16))

/** A blob id in any form as 40 lower-case digits, or nothing. */
export function normalizeHash(raw: unknown): string | undefined {
  if (typeof raw === 'string') return BLOB_ID.test(raw) ? raw.toLowerCase() : undefined
  if ((!Array.isArray(raw) && !(raw instanceof Uint8Array)) || raw.length !== 20) return undefined
  return Array.from(raw as ArrayLike<number>, (byte) => (byte & 255).toString(16).padStart(2, '0')).join('')
}

/** The fields that let a paint show something before its picture is there. */
export function progressivePaintFields({ thumbHash, thumbnail }: Progressive): {
  thumbHash?: number[]
  imageThumbnail?: { hash: number[] }
} {
  return {
    ...(thumbHash?.length ? { thumbHash: [...thumbHash] } : {}),
    ...(thumbnail && BLOB_ID.test(thumbnail.hash)
      ? { imageThumbnail: { hash: hashBytes(thumbnail.hash) } }
      : {}),
  }
}
