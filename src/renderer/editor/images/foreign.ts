import { zlibSync } from 'fflate'
import { joinBytes } from '../../../shared/bytes.ts'
import { pngChunk } from '../../../shared/media/png-chunk.ts'

/** Photos of phones and scans: browsers don't decode them. What does is loaded with the first such file. */

interface Pixels {
  width: number
  height: number
  rgba: Uint8Array
  profile: Uint8Array | null
}

/** As many as a photo has that browsers decode: a damaged file may claim any number. */
export const MOST_PIXELS = 2 ** 28

const HEIF_HEAD = 65_536

const latin = new TextDecoder('latin1')
const text = (bytes: Uint8Array, from: number, to: number) => latin.decode(bytes.subarray(from, to))

const isHeif = (bytes: Uint8Array) =>
  text(bytes, 4, 8) === 'ftyp' && /^(?:hei[cfmsx]|hev[cmsx]|mif1|msf1)$/.test(text(bytes, 8, 12))

const isTiff = (bytes: Uint8Array) => /^(?:II\*\0|MM\0\*)$/.test(text(bytes, 0, 4))

/**
 * Such a picture as a PNG, whose colours the browser then takes as those of any other; null where it is none or broken. A
 * photo is much smaller as a JPEG, and loses nothing there that it had.
 */
export async function foreignPicture(
  bytes: Uint8Array,
): Promise<{ png: Uint8Array<ArrayBuffer>; isPhoto: boolean } | null> {
  const read = isHeif(bytes) ? readHeif : isTiff(bytes) ? readTiff : null
  const pixels = await read?.(bytes).catch(() => null)
  return pixels ? { png: pngOf(pixels), isPhoto: read === readHeif && isOpaque(pixels) } : null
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
  if (width * height > MOST_PIXELS) return null
  const data = new Uint8ClampedArray(width * height * 4)
  const drawn = await new Promise((done) => image.display({ data, width, height }, done))
  for (const each of images) each.free()
  return drawn ? { width, height, rgba: new Uint8Array(data.buffer), profile: heifProfile(bytes) } : null
}

/** The first one that a file has: its pictures share it. */
function heifProfile(bytes: Uint8Array): Uint8Array | null {
  // it stands before the pictures themselves
  const at = text(bytes, 0, Math.min(bytes.length, HEIF_HEAD)).indexOf('colrprof')
  if (at < 4) return null
  const length = new DataView(bytes.buffer, bytes.byteOffset + at - 4).getUint32(0)
  return bytes.subarray(at + 8, at - 4 + length)
}

async function readTiff(bytes: Uint8Array): Promise<Pixels | null> {
  const { decode, decodeImage, toRGBA8 } = await import('utif2')
  const file = bytes.slice().buffer
  const [page] = decode(file)
  const sideOf = (tag: string) => Number((page?.[tag] as number[] | undefined)?.[0] ?? 0)
  if (!page || !(sideOf('t256') * sideOf('t257') <= MOST_PIXELS)) return null
  decodeImage(file, page)
  const { width, height } = page
  if (!width || !height) return null
  const profile = page.t34675 as number[] | undefined
  const upright = turned({ width, height, rgba: toRGBA8(page) }, sideOf('t274'))
  return { ...upright, profile: profile ? Uint8Array.from(profile) : null }
}

/** By the way a camera or scanner was held, from 1, upright, to 8. */
function turned({ width, height, rgba }: Omit<Pixels, 'profile'>, way: number) {
  if (!(way > 1 && way <= 8)) return { width, height, rgba }
  const from = new Uint32Array(rgba.buffer, rgba.byteOffset, width * height)
  const to = new Uint32Array(width * height)
  const isLying = way > 4
  const [w, h] = isLying ? [height, width] : [width, height]
  const mirrorsX = [2, 3, 7, 8].includes(way)
  const mirrorsY = [3, 4, 6, 7].includes(way)
  for (let y = 0, at = 0; y < h; y++)
    for (let x = 0; x < w; x++, at++) {
      const [column, row] = isLying ? [y, x] : [x, y]
      to[at] = from[(mirrorsY ? height - 1 - row : row) * width + (mirrorsX ? width - 1 - column : column)]!
    }
  return { width: w, height: h, rgba: new Uint8Array(to.buffer) }
}

function pngOf({ width, height, rgba, profile }: Pixels): Uint8Array<ArrayBuffer> {
  const header = new Uint8Array(13)
  const view = new DataView(header.buffer)
  view.setUint32(0, width)
  view.setUint32(4, height)
  // eight bits for each of red, green, blue and opacity
  header.set([8, 6], 8)
  const stride = width * 4
  const rows = new Uint8Array(height * (stride + 1))
  for (let y = 0; y < height; y++) rows.set(rgba.subarray(y * stride, (y + 1) * stride), y * (stride + 1) + 1)
  // it is read again at once: packing it would only take time
  const packed = zlibSync(rows, { level: 0 })
  return joinBytes([
    Uint8Array.of(137, 80, 78, 71, 13, 10, 26, 10),
    pngChunk('IHDR', header),
    ...(profile ? [pngChunk('iCCP', joinBytes([Uint8Array.of(80, 0, 0), zlibSync(profile)]))] : []),
    pngChunk('IDAT', packed),
    pngChunk('IEND', new Uint8Array()),
  ])
}
