/**
 * A decoded TIFF image. Only the variants that macOS puts on its clipboard are supported: eight bits per channel,
 * uncompressed or compressed with PackBits or LZW.
 */
export interface TiffImage {
  width: number
  height: number
  /** RGBA values, not multiplied by alpha, in rows from the top */
  pixels: Uint8Array
}

const TAG = {
  width: 256,
  height: 257,
  bits: 258,
  compression: 259,
  kind: 262,
  offsets: 273,
  channels: 277,
  rows: 278,
  sizes: 279,
  planar: 284,
  predictor: 317,
  extra: 338,
}
/** Size in bytes of a tag's value, by the number of its TIFF type. The tags that we read only have these types. */
const VALUE_SIZES: Readonly<Record<number, number>> = { 1: 1, 3: 2, 4: 4 }
const MAX_PIXELS = 100_000_000

/** Decodes a TIFF image. Returns null for other files and for unsupported variants of TIFF. */
export function readTiff(bytes: Uint8Array): TiffImage | null {
  const order = String.fromCharCode(bytes[0] ?? 0, bytes[1] ?? 0)
  if (order !== 'II' && order !== 'MM') return null
  try {
    return decodeTiff(bytes, order === 'II')
  } catch (error) {
    // An offset in the file points beyond its end.
    if (error instanceof RangeError) return null
    throw error
  }
}

function decodeTiff(bytes: Uint8Array, isLittleEndian: boolean): TiffImage | null {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  if (view.getUint16(2, isLittleEndian) !== 42) return null
  const tags = new Map<number, number[]>()
  const directory = view.getUint32(4, isLittleEndian)
  for (
    let entry = view.getUint16(directory, isLittleEndian), at = directory + 2;
    entry > 0;
    entry--, at += 12
  ) {
    const type = view.getUint16(at + 2, isLittleEndian)
    const size = VALUE_SIZES[type]
    const count = view.getUint32(at + 4, isLittleEndian)
    if (!size || count * size > bytes.length) continue
    const from = count * size <= 4 ? at + 8 : view.getUint32(at + 8, isLittleEndian)
    const value = (place: number) =>
      size === 1
        ? view.getUint8(place)
        : size === 2
          ? view.getUint16(place, isLittleEndian)
          : view.getUint32(place, isLittleEndian)
    tags.set(
      view.getUint16(at, isLittleEndian),
      Array.from({ length: count }, (_, each) => value(from + each * size)),
    )
  }
  const one = (tag: number, otherwise: number) => tags.get(tag)?.[0] ?? otherwise
  const [width, height, channels] = [one(TAG.width, 0), one(TAG.height, 0), one(TAG.channels, 1)]
  const kind = one(TAG.kind, -1)
  const fits =
    width > 0 &&
    height > 0 &&
    width * height <= MAX_PIXELS &&
    (tags.get(TAG.bits) ?? [1]).every((bits) => bits === 8) &&
    one(TAG.planar, 1) === 1 &&
    (kind === 2 ? channels === 3 || channels === 4 : (kind === 0 || kind === 1) && channels <= 2)
  const unpack = UNPACK.get(one(TAG.compression, 1))
  if (!fits || !unpack) return null

  const samples = new Uint8Array(width * height * channels)
  const strip = Math.min(height, one(TAG.rows, height)) * width * channels
  const sizes = tags.get(TAG.sizes) ?? []
  tags.get(TAG.offsets)?.forEach((offset, index) => {
    const packed = bytes.subarray(offset, offset + (sizes[index] ?? 0))
    unpack(packed, samples.subarray(index * strip, (index + 1) * strip))
  })
  if (one(TAG.predictor, 1) === 2) undoHorizontalPredictor(samples, width * channels, channels)
  return { width, height, pixels: toRgba(samples, channels, kind === 0, one(TAG.extra, 2) === 1) }
}

/** Restores the samples of an image in which each pixel is stored as the difference from the pixel before it. */
function undoHorizontalPredictor(samples: Uint8Array, rowBytes: number, channels: number) {
  for (let start = 0; start < samples.length; start += rowBytes)
    for (let at = start + channels; at < start + rowBytes; at++)
      samples[at] = samples[at]! + samples[at - channels]!
}

function toRgba(
  samples: Uint8Array,
  channels: number,
  inverted: boolean,
  premultiplied: boolean,
): Uint8Array {
  const pixels = new Uint8Array((samples.length / channels) * 4)
  const isGrey = channels < 3
  const hasAlpha = channels % 2 === 0
  for (let from = 0, to = 0; from < samples.length; from += channels, to += 4) {
    const alpha = hasAlpha ? samples[from + channels - 1]! : 255
    for (let channel = 0; channel < 3; channel++) {
      const sample = samples[from + (isGrey ? 0 : channel)]!
      const value = inverted ? 255 - sample : sample
      pixels[to + channel] =
        premultiplied && alpha > 0 ? Math.min(255, Math.round((value * 255) / alpha)) : value
    }
    pixels[to + 3] = alpha
  }
  return pixels
}

type Unpack = (packed: Uint8Array, into: Uint8Array) => void

const UNPACK: ReadonlyMap<number, Unpack> = new Map<number, Unpack>([
  [1, (packed, into) => into.set(packed.subarray(0, into.length))],
  [5, decodeLzw],
  [32773, decodePackBits],
])

/** Decompresses PackBits data, which consists of repeated bytes and of sequences that are copied unchanged. */
function decodePackBits(packed: Uint8Array, target: Uint8Array) {
  for (let from = 0, to = 0; from < packed.length && to < target.length; ) {
    const count = packed[from++]!
    if (count === 128) continue
    if (count < 128) {
      target.set(packed.subarray(from, from + Math.min(count + 1, target.length - to)), to)
      from += count + 1
      to += count + 1
    } else {
      target.fill(packed[from++] ?? 0, to, (to += 257 - count))
    }
  }
}

const CLEAR = 256
const END = 257

function decodeLzw(packed: Uint8Array, target: Uint8Array) {
  /**
   * For each LZW code, where its bytes start in the output. They are copied from there, so no separate dictionary is
   * needed.
   */
  const starts = new Uint32Array(4097)
  /** For each LZW code, the number of bytes that it is decoded to */
  const lengths = new Uint16Array(4097)
  let next = 258
  let width = 9
  let last = -1
  let to = 0
  let lastTo = 0
  for (let bit = 0; bit + width <= packed.length * 8 && to < target.length; ) {
    let code = 0
    for (const end = bit + width; bit < end; ) {
      const left = 8 - (bit & 7)
      const taken = Math.min(left, end - bit)
      code = (code << taken) | ((packed[bit >> 3]! >> (left - taken)) & ((1 << taken) - 1))
      bit += taken
    }
    if (code === END) return
    if (code === CLEAR) {
      next = 258
      width = 9
      last = -1
      continue
    }
    if (last >= 0 && next < 4097) {
      starts[next] = lastTo
      lengths[next] = (last < 256 ? 1 : lengths[last]!) + 1
      next++
    }
    if (code >= next) return
    const start = to
    if (code < 256) target[to++] = code
    else
      for (let at = starts[code]!, end = at + lengths[code]!; at < end && to < target.length; )
        target[to++] = target[at++]!
    last = code
    lastTo = start
    // In TIFF files the codes become longer one code earlier than in other LZW formats.
    width = next >= 2047 ? 12 : next >= 1023 ? 11 : next >= 511 ? 10 : 9
  }
}
