import { joinBytes } from '../bytes.ts'
import { createPngChunk } from '../media/png-chunk.ts'
import { encodePixelBuffer } from './image-encoding.ts'

export type ColorProfile = 'SRGB' | 'DISPLAY_P3'

export interface Pixels {
  /** Four bytes for each pixel, in rows from the top. Colours aren't premultiplied. */
  pixels: Uint8ClampedArray
  width: number
  height: number
}

/** Returns the MIME type of an image by its first bytes, or null if it is unknown. */
export function sniffMime(bytes: Uint8Array): string | null {
  if (bytes.length < 12) return null
  const starts = (...signature: number[]) => signature.every((b, i) => bytes[i] === b)
  if (starts(0xff, 0xd8)) return 'image/jpeg'
  if (starts(0x89, 0x50, 0x4e, 0x47)) return 'image/png'
  if (starts(0x47, 0x49, 0x46, 0x38)) return 'image/gif'
  return starts(0x52, 0x49, 0x46, 0x46) && bytes[8] === 0x57 && bytes[9] === 0x45 ? 'image/webp' : null
}

/**
 * Whether a JPEG looks right in readers that ignore its metadata: it has three colour channels and needn't be rotated.
 */
export function isUprightColorJpeg(bytes: Uint8Array): boolean {
  if (sniffMime(bytes) !== 'image/jpeg') return false
  for (let at = 2; at + 10 <= bytes.length && bytes[at] === 0xff; ) {
    const [marker, end] = [bytes[at + 1], at + 2 + bytes[at + 2] * 256 + bytes[at + 3]]
    if (marker === 0xe1 && isRotatedByExif(bytes.subarray(at + 10, end))) return false
    if (marker >= 0xc0 && marker <= 0xc2) return bytes[at + 9] === 3
    at = end
  }
  return false
}

const ORIENTATION = 0x0112

/** Whether the Exif data of a photo says that it must be rotated or mirrored. */
function isRotatedByExif(exif: Uint8Array): boolean {
  if (exif.length < 8) return false
  const view = new DataView(exif.buffer, exif.byteOffset, exif.byteLength)
  const little = exif[0] === 0x49
  const first = view.getUint32(4, little) + 2
  const end = first <= exif.length ? Math.min(exif.length, first + view.getUint16(first - 2, little) * 12) : 0
  for (let at = first; at + 12 <= end; at += 12)
    if (view.getUint16(at, little) === ORIENTATION) return view.getUint16(at + 8, little) > 1
  return false
}

const P3_TO_SRGB = [
  1.2249401762805598, -0.2249401762805598, 0, -0.0420569547096881, 1.0420569547096881, 0, -0.0196375545903344,
  -0.0786360455506319, 1.0982736001409663,
]
const SRGB_TO_P3 = [
  0.8224619687143623, 0.1775380312856377, 0, 0.0331941988509616, 0.9668058011490384, 0, 0.01708263072112,
  0.0723974407039635, 0.9105199285749165,
]

let tables: { linear: Float64Array; encoded: Uint8Array } | null = null
function getGammaTables() {
  if (tables) return tables
  const linear = new Float64Array(256)
  for (let i = 0; i < 256; i++) {
    const v = i / 255
    linear[i] = v <= 0.04045 ? v / 12.92 : ((v + 0.055) / 1.055) ** 2.4
  }
  const encoded = new Uint8Array(4096)
  for (let i = 0; i < 4096; i++) {
    const v = i / 4095
    encoded[i] = Math.round((v <= 0.0031308 ? 12.92 * v : 1.055 * v ** (1 / 2.4) - 0.055) * 255)
  }
  tables = { linear, encoded }
  return tables
}

/** Converts RGBA pixels from one colour profile to another. */
export function convertColorProfile<T extends Uint8ClampedArray | Uint8Array>(
  pixels: T,
  from: ColorProfile,
  to: ColorProfile,
): T {
  if (from === to) return pixels
  const { linear, encoded } = getGammaTables()
  const m = from === 'DISPLAY_P3' ? P3_TO_SRGB : SRGB_TO_P3
  const out = new (pixels.constructor as new (n: number) => T)(pixels.length)
  const encode = (v: number) => encoded[v <= 0 ? 0 : v >= 1 ? 4095 : Math.round(v * 4095)]
  for (let i = 0; i < pixels.length; i += 4) {
    const r = linear[pixels[i]]
    const g = linear[pixels[i + 1]]
    const b = linear[pixels[i + 2]]
    out[i] = encode(m[0] * r + m[1] * g + m[2] * b)
    out[i + 1] = encode(m[3] * r + m[4] * g + m[5] * b)
    out[i + 2] = encode(m[6] * r + m[7] * g + m[8] * b)
    out[i + 3] = pixels[i + 3]
  }
  return out
}

/**
 * Encodes pixels as a file of this MIME type. With `canTransfer` they may be transferred to a worker, so the caller
 * can't use them afterwards.
 */
export async function encodePixels(
  picture: Pixels,
  type: string,
  quality?: number,
  profile: ColorProfile = 'SRGB',
  canTransfer = false,
): Promise<Uint8Array> {
  const colorSpace = profile === 'DISPLAY_P3' ? 'display-p3' : 'srgb'
  const blob = await encodePixelBuffer(picture, { type, quality }, colorSpace, canTransfer)
  return new Uint8Array(await blob.arrayBuffer())
}

const PNG = [137, 80, 78, 71, 13, 10, 26, 10]

/**
 * Finds where the header chunk of a PNG ends (`end`) and where its resolution is stored (`density`, null if there is
 * none). Returns null if the file isn't a PNG.
 */
function findPngDensityOffsets(png: Uint8Array): { end: number; density: number | null } | null {
  if (png.length < 33 || !PNG.every((b, i) => png[i] === b)) return null
  const view = dataViewOf(png)
  const end = 8 + 8 + view.getUint32(8) + 4
  for (let at = end; at + 8 <= png.length; at += 12 + view.getUint32(at)) {
    const type = String.fromCharCode(...png.subarray(at + 4, at + 8))
    if (type === 'pHYs') return { end, density: at + 8 }
    if (type === 'IDAT' || type === 'IEND') break
  }
  return { end, density: null }
}

const dataViewOf = ({ buffer, byteOffset, byteLength }: Uint8Array) =>
  new DataView(buffer, byteOffset, byteLength)

const METRES_PER_INCH = 0.0254
/** The resolution of an image that has one pixel for each unit of a layer. */
const USUAL_DPI = 72

/** Adds the resolution to a PNG. Returns the file unchanged if it isn't a PNG or already contains a resolution. */
export function addDpiIfMissing(png: Uint8Array, dpi: number): Uint8Array {
  const chunks = findPngDensityOffsets(png)
  if (!chunks || chunks.density !== null) return png
  const density = new Uint8Array(9)
  const fields = new DataView(density.buffer)
  const perMetre = Math.round(dpi / METRES_PER_INCH)
  fields.setUint32(0, perMetre)
  fields.setUint32(4, perMetre)
  density[8] = 1
  return joinBytes([png.subarray(0, chunks.end), createPngChunk('pHYs', density), png.subarray(chunks.end)])
}

/**
 * Returns the size in layer units at which a high-resolution PNG should be inserted. Returns null if the file doesn't
 * state a resolution of at least two pixels for each unit.
 */
export function sizeOfHighDpiPng(png: Uint8Array): { x: number; y: number } | null {
  const { density = null } = findPngDensityOffsets(png) ?? {}
  if (density === null || density + 9 > png.length) return null
  const view = dataViewOf(png)
  const scale = Math.round((view.getUint32(density) * METRES_PER_INCH) / USUAL_DPI)
  if (png[density + 8] !== 1 || scale < 2) return null
  return { x: view.getUint32(16) / scale, y: view.getUint32(20) / scale }
}
