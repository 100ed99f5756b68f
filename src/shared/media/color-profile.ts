/**
 * Detects the colour profile of image files. Runs in the worker that decodes images, or on the page if the worker has
 * failed.
 */

import { joinBytes } from '../bytes.ts'
import { decompress } from '../decompress.ts'

/**
 * The colour space of an image's values. With `OTHER`, the browser has to convert them, or the colours would be wrong.
 */
export type ColorProfile = 'SRGB' | 'DISPLAY_P3' | 'OTHER'

export interface PreparedImage {
  /** The file to decode. In a PNG, the chunks that would make the browser convert colours are removed. */
  bytes: Uint8Array
  profile: ColorProfile
  isMultiFrameGIF: boolean
}

const readLatin1 = (bytes: Uint8Array, at: number, length: number): string =>
  String.fromCharCode(...bytes.subarray(at, Math.min(bytes.length, at + length)))
const dataViewOf = (bytes: Uint8Array) => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)

const PNG_SIGNATURE = [137, 80, 78, 71, 13, 10, 26, 10]
const isPng = (bytes: Uint8Array) => PNG_SIGNATURE.every((byte, i) => bytes[i] === byte)

export async function prepareImageForDecoding(bytes: Uint8Array): Promise<PreparedImage> {
  if (!isPng(bytes)) {
    const icc = readJpegIccProfile(bytes) ?? readWebpIccProfile(bytes)
    return { bytes, profile: classifyIccProfile(icc), isMultiFrameGIF: isAnimatedGif(bytes) }
  }
  const { png, iccp, gamma, standard } = stripPngColorChunks(bytes)
  const icc = iccp && (await decompressProfile(iccp))
  // an embedded profile takes precedence over the other chunks, and "sRGB" over "gAMA"
  const profile = icc ? classifyIccProfile(icc) : gamma && !standard ? 'OTHER' : 'SRGB'
  return { bytes: profile === 'OTHER' ? bytes : png, profile, isMultiFrameGIF: false }
}

/**
 * Removes the colour chunks of a PNG in sRGB, so that browsers show it in the same colours as the canvas. Many programs
 * write the usual gamma into their files, which makes browsers show the images too dark.
 */
export async function removeSrgbColorChunks(bytes: Uint8Array): Promise<Uint8Array> {
  if (!isPng(bytes)) return bytes
  const { bytes: plain, profile } = await prepareImageForDecoding(bytes)
  return profile === 'SRGB' ? plain : bytes
}

/** Maximum size of a profile that is read, in bytes. Real ones have up to a few megabytes. */
const MAX_PROFILE_LENGTH = 16 * 2 ** 20

/**
 * Decompresses a colour profile. Returns null if it is damaged or too large. The image is then treated as if it had no
 * profile.
 */
async function decompressProfile(bytes: Uint8Array): Promise<Uint8Array | null> {
  try {
    const profile = await decompress(bytes, 'deflate', MAX_PROFILE_LENGTH)
    return profile && new Uint8Array(profile)
  } catch {
    return null
  }
}

interface StrippedPng {
  png: Uint8Array
  /** The compressed colour profile. */
  iccp: Uint8Array | null
  /** Whether the file specifies an unusual gamma. */
  gamma: boolean
  /** Whether the file says that its colours are sRGB. */
  standard: boolean
}

/** The usual gamma of 1 / 2.2, as PNG files store it. Images without a specified gamma have it, too. */
const DEFAULT_PNG_GAMMA = 45455
const COLOR_CHUNKS = new Set(['sRGB', 'gAMA', 'cHRM', 'iCCP'])

function stripPngColorChunks(bytes: Uint8Array): StrippedPng {
  const unchanged: StrippedPng = { png: bytes, iccp: null, gamma: false, standard: false }
  if (!isPng(bytes)) return unchanged
  const data = dataViewOf(bytes)
  const kept = [bytes.subarray(0, 8)]
  const found = { ...unchanged }
  let stripped = false
  let pixels = false
  for (let at = 8; at + 12 <= bytes.length; ) {
    const type = readLatin1(bytes, at + 4, 4)
    const end = at + 12 + data.getUint32(at)
    if (end > bytes.length) return unchanged
    pixels ||= type === 'IDAT'
    if (pixels || !COLOR_CHUNKS.has(type)) kept.push(bytes.subarray(at, end))
    else {
      stripped = true
      const chunk = bytes.subarray(at + 8, end - 4)
      if (type === 'sRGB') found.standard = true
      if (type === 'gAMA' && chunk.length >= 4)
        found.gamma = Math.abs(dataViewOf(chunk).getUint32(0) - DEFAULT_PNG_GAMMA) > 500
      const name = type === 'iCCP' ? chunk.indexOf(0) : -1
      // skips the profile's name, which ends with a zero byte, and the byte for the compression method
      if (name >= 0 && name + 2 <= chunk.length) found.iccp = chunk.subarray(name + 2)
    }
    if (type === 'IEND') break
    at = end
  }
  return stripped ? { ...found, png: joinBytes(kept) } : unchanged
}

/**
 * Returns the colour profile of a JPEG, which may be stored in several numbered parts. Returns null if there is none.
 */
export function readJpegIccProfile(bytes: Uint8Array): Uint8Array | null {
  if (bytes.length < 4 || bytes[0] !== 0xff || bytes[1] !== 0xd8) return null
  const data = dataViewOf(bytes)
  const pieces = new Map<number, Uint8Array>()
  for (let at = 2; at + 4 <= bytes.length; ) {
    if (bytes[at] !== 0xff) return null
    const marker = bytes[at + 1] as number
    if (marker === 0xd8 || marker === 1 || (marker >= 0xd0 && marker <= 0xd7)) {
      at += 2
      continue
    }
    if (marker === 0xda || marker === 0xd9) break
    const length = data.getUint16(at + 2)
    const end = at + 2 + length
    if (length < 2 || end > bytes.length) break
    if (marker === 0xe2 && length >= 16 && readLatin1(bytes, at + 4, 12) === 'ICC_PROFILE\0') {
      pieces.set(bytes[at + 16] as number, bytes.subarray(at + 18, end))
    }
    at = end
  }
  if (pieces.size === 0) return null
  return joinBytes([...pieces].sort(([a], [b]) => a - b).map(([, piece]) => piece))
}

function readWebpIccProfile(bytes: Uint8Array): Uint8Array | null {
  if (bytes.length < 12 || readLatin1(bytes, 0, 4) !== 'RIFF' || readLatin1(bytes, 8, 4) !== 'WEBP')
    return null
  const data = dataViewOf(bytes)
  for (let at = 12; at + 8 <= bytes.length; ) {
    const size = data.getUint32(at + 4, true)
    if (at + 8 + size > bytes.length) return null
    if (readLatin1(bytes, at, 4) === 'ICCP') return bytes.subarray(at + 8, at + 8 + size)
    at += 8 + size + (size & 1)
  }
  return null
}

export function isAnimatedGif(bytes: Uint8Array): boolean {
  if (bytes.length < 13 || readLatin1(bytes, 0, 3) !== 'GIF') return false
  const colours = (packed: number) => (packed & 128 ? 3 * 2 ** ((packed & 7) + 1) : 0)
  let at = 13 + colours(bytes[10] as number)
  const skipBlocks = () => {
    while (at < bytes.length && bytes[at] !== 0) at += (bytes[at] as number) + 1
    at++
  }
  for (let images = 0; at < bytes.length; ) {
    const block = bytes[at++]
    if (block === 33) {
      at++
      skipBlocks()
    } else if (block === 44) {
      if (++images === 2) return true
      if (at + 9 > bytes.length) return false
      at += 9 + colours(bytes[at + 8] as number) + 1
      skipBlocks()
    } else return false
  }
  return false
}

// ---------------------------------------------------------------- profiles

/** X, Y and Z of the primary colours red, green and blue in Display P3, as colour profiles store them. */
const P3_COLORANTS = [
  0.515102, 0.241196, -0.00105, 0.291965, 0.692245, 0.041881, 0.157153, 0.066561, 0.784073,
]
/** X, Y and Z of the primary colours in sRGB. */
const SRGB_COLORANTS = [0.43607, 0.22249, 0.01392, 0.38515, 0.71687, 0.09708, 0.14307, 0.06061, 0.7141]
const COLORANT_TOLERANCE = 0.004

interface ProfileTag {
  offset: number
  size: number
}

function readIccTags(icc: Uint8Array): Map<string, ProfileTag> {
  const tags = new Map<string, ProfileTag>()
  if (icc.length < 132 || readLatin1(icc, 36, 4) !== 'acsp') return tags
  const data = dataViewOf(icc)
  const count = data.getUint32(128)
  for (let k = 0, at = 132; k < count && at + 12 <= icc.length; k++, at += 12) {
    const [offset, size] = [data.getUint32(at + 4), data.getUint32(at + 8)]
    if (offset + size <= icc.length) tags.set(readLatin1(icc, at, 4), { offset, size })
  }
  return tags
}

/** Returns the name of a colour profile, or "" if it has none. */
function readIccProfileName(icc: Uint8Array, tags: ReadonlyMap<string, ProfileTag>): string {
  const tag = tags.get('desc')
  if (!tag) return ''
  const { offset, size } = tag
  const data = dataViewOf(icc)
  const type = readLatin1(icc, offset, 4)
  if (type === 'desc' && size >= 12) {
    return readLatin1(icc, offset + 12, Math.max(0, Math.min(data.getUint32(offset + 8), size - 12))).replace(
      /\0+$/,
      '',
    )
  }
  if (type !== 'mluc' || size < 28) return ''
  const [length, from] = [data.getUint32(offset + 20), offset + data.getUint32(offset + 24)]
  let name = ''
  for (let at = from; at + 2 <= Math.min(from + length, icc.length); at += 2) {
    name += String.fromCharCode(data.getUint16(at))
  }
  return name
}

export function classifyIccProfile(icc: Uint8Array | null | undefined): ColorProfile {
  if (!icc) return 'SRGB'
  const tags = readIccTags(icc)
  const data = dataViewOf(icc)
  const colorants = ['rXYZ', 'gXYZ', 'bXYZ'].flatMap((name) => {
    const tag = tags.get(name)
    if (!tag || tag.size < 20 || readLatin1(icc, tag.offset, 4) !== 'XYZ ') return []
    return [8, 12, 16].map((at) => data.getInt32(tag.offset + at) / 65536)
  })
  const near = (space: readonly number[]) =>
    colorants.length === 9 &&
    colorants.every((v, i) => Math.abs(v - (space[i] as number)) <= COLORANT_TOLERANCE)
  if (near(P3_COLORANTS)) return 'DISPLAY_P3'
  if (near(SRGB_COLORANTS)) return 'SRGB'
  if (colorants.length === 9) return 'OTHER'
  const name = readIccProfileName(icc, tags)
  if (/display\s*p3/i.test(name)) return 'DISPLAY_P3'
  // An unreadable profile is ignored. Any other unknown profile, such as that of a greyscale image, means that the
  // browser has to convert the colours.
  return tags.size === 0 || /srgb/i.test(name) ? 'SRGB' : 'OTHER'
}
