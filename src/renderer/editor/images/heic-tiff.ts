import { zlibSync } from 'fflate'
import { joinBytes } from '../../../shared/bytes.ts'
import { createPngChunk } from '../../../shared/media/png-chunk.ts'

/**
 * Reads HEIC photos and TIFF scans, which browsers can't decode. The decoders are loaded when the first such file is
 * imported.
 */

interface Pixels {
  width: number
  height: number
  rgba: Uint8Array
  profile: Uint8Array | null
}

/**
 * The maximum number of pixels in an image, which is also the limit of browsers. Checking it protects against damaged
 * files, which can claim any size.
 */
export const MAX_IMAGE_PIXELS = 2 ** 28

const HEIF_HEADER_BYTES = 65_536

const latin = new TextDecoder('latin1')
const latinText = (bytes: Uint8Array, from: number, to: number) => latin.decode(bytes.subarray(from, to))

const isHeif = (bytes: Uint8Array) =>
  latinText(bytes, 4, 8) === 'ftyp' && /^(?:hei[cfmsx]|hev[cmsx]|mif1|msf1)$/.test(latinText(bytes, 8, 12))

const isTiff = (bytes: Uint8Array) => /^(?:II\*\0|MM\0\*)$/.test(latinText(bytes, 0, 4))

/**
 * Converts a HEIC or TIFF file to a PNG with the same colour profile, which browsers can decode. Returns null for other
 * formats and for broken files. If `isPhoto` is true, the image can be stored as a JPEG, which is much smaller.
 */
export async function convertHeicOrTiffToPng(
  bytes: Uint8Array,
): Promise<{ png: Uint8Array<ArrayBuffer>; isPhoto: boolean } | null> {
  const read = isHeif(bytes) ? readHeif : isTiff(bytes) ? readTiff : null
  const pixels = await read?.(bytes).catch(() => null)
  return pixels
    ? { png: encodeUncompressedPng(pixels), isPhoto: read === readHeif && isOpaque(pixels) }
    : null
}

function isOpaque({ rgba }: Pixels): boolean {
  for (let at = 3; at < rgba.length; at += 4) if (rgba[at] !== 255) return false
  return true
}

async function readHeif(bytes: Uint8Array): Promise<Pixels | null> {
  const { default: start } = await import('libheif-js/libheif-wasm/libheif-bundle.mjs')
  const images = new (start().HeifDecoder)().decode(bytes)
  const image = images.find((each) => each.is_primary()) ?? images[0]
  if (!image) return null
  const [width, height] = [image.get_width(), image.get_height()]
  if (width * height > MAX_IMAGE_PIXELS) return null
  const data = new Uint8ClampedArray(width * height * 4)
  const drawn = await new Promise((done) => image.display({ data, width, height }, done))
  for (const each of images) each.free()
  return drawn
    ? { width, height, rgba: new Uint8Array(data.buffer), profile: readHeifColorProfile(bytes) }
    : null
}

/** Returns the first colour profile in a HEIC file, which all of its images share. */
function readHeifColorProfile(bytes: Uint8Array): Uint8Array | null {
  // The profile comes before the image data, so searching the start of the file is enough.
  const at = latinText(bytes, 0, Math.min(bytes.length, HEIF_HEADER_BYTES)).indexOf('colrprof')
  if (at < 4) return null
  const length = new DataView(bytes.buffer, bytes.byteOffset + at - 4).getUint32(0)
  return bytes.subarray(at + 8, at - 4 + length)
}

async function readTiff(bytes: Uint8Array): Promise<Pixels | null> {
  const { decode, decodeImage, toRGBA8 } = await import('utif2')
  const file = bytes.slice().buffer
  const [page] = decode(file)
  const sideOf = (tag: string) => Number((page?.[tag] as number[] | undefined)?.[0] ?? 0)
  if (!page || !(sideOf('t256') * sideOf('t257') <= MAX_IMAGE_PIXELS)) return null
  decodeImage(file, page)
  const { width, height } = page
  if (!width || !height) return null
  const profile = page.t34675 as number[] | undefined
  const upright = applyOrientation({ width, height, rgba: toRGBA8(page) }, sideOf('t274'))
  return { ...upright, profile: profile ? Uint8Array.from(profile) : null }
}

/**
 * Rotates or mirrors an image so that it is upright. `orientation` is the orientation stored in the file: 1 means
 * upright, and 2 to 8 are the other positions of the camera or scanner.
 */
function applyOrientation({ width, height, rgba }: Omit<Pixels, 'profile'>, orientation: number) {
  if (!(orientation > 1 && orientation <= 8)) return { width, height, rgba }
  const from = new Uint32Array(rgba.buffer, rgba.byteOffset, width * height)
  const to = new Uint32Array(width * height)
  const isLying = orientation > 4
  const [w, h] = isLying ? [height, width] : [width, height]
  const mirrorsX = [2, 3, 7, 8].includes(orientation)
  const mirrorsY = [3, 4, 6, 7].includes(orientation)
  for (let y = 0, at = 0; y < h; y++)
    for (let x = 0; x < w; x++, at++) {
      const [column, row] = isLying ? [y, x] : [x, y]
      to[at] = from[(mirrorsY ? height - 1 - row : row) * width + (mirrorsX ? width - 1 - column : column)]!
    }
  return { width: w, height: h, rgba: new Uint8Array(to.buffer) }
}

function encodeUncompressedPng({ width, height, rgba, profile }: Pixels): Uint8Array<ArrayBuffer> {
  const header = new Uint8Array(13)
  const view = new DataView(header.buffer)
  view.setUint32(0, width)
  view.setUint32(4, height)
  // 8 bits for each of red, green, blue and alpha.
  header.set([8, 6], 8)
  const stride = width * 4
  const rows = new Uint8Array(height * (stride + 1))
  for (let y = 0; y < height; y++) rows.set(rgba.subarray(y * stride, (y + 1) * stride), y * (stride + 1) + 1)
  // Don't compress the data, because the PNG is decoded again right away.
  const packed = zlibSync(rows, { level: 0 })
  return joinBytes([
    Uint8Array.of(137, 80, 78, 71, 13, 10, 26, 10),
    createPngChunk('IHDR', header),
    ...(profile ? [createPngChunk('iCCP', joinBytes([Uint8Array.of(80, 0, 0), zlibSync(profile)]))] : []),
    createPngChunk('IDAT', packed),
    createPngChunk('IEND', new Uint8Array()),
  ])
}
