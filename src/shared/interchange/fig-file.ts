/*
 * Converts between the bytes of a `.fig` file and its separate parts. The first bytes decide how
 * input is read: a bare canvas is taken whole, while a ZIP archive is searched for known entry
 * names. The canvas itself stays encoded in both directions. Writing produces an archive in either
 * case, so a bare canvas comes back wrapped.
 */
import {
  type CanvasCodecs,
  FigFormatError,
  PRELUDE_DESIGN,
  PRELUDE_OWN,
  readZip,
  writeZip,
} from '../container/index.ts'
import { base64ToBytes } from '../schema/index.ts'

/**
 * The contents of a `.fig` file. This is a ZIP archive with the document, a thumbnail, a description and the images.
 */
export interface FigFile {
  canvas: Uint8Array
  meta: Record<string, unknown> | null
  thumbnail: Uint8Array | null
  /** Images by their name. In files that this application wrote, the name is the hash of the image. */
  images: Map<string, Uint8Array>
}

const IMAGES = 'images/'

/** A single transparent pixel, for files without a thumbnail. */
const BLANK_PNG =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg=='

const startsWith = (bytes: Uint8Array, text: string) =>
  text.length <= bytes.length && [...text].every((character, i) => bytes[i] === character.charCodeAt(0))

const looksLikeCanvas = (bytes: Uint8Array) =>
  startsWith(bytes, PRELUDE_DESIGN) || startsWith(bytes, PRELUDE_OWN)

export function readFigFile(bytes: Uint8Array, codecs: Pick<CanvasCodecs, 'inflateRaw'>): FigFile {
  const file: FigFile = { canvas: bytes, meta: null, thumbnail: null, images: new Map() }
  if (looksLikeCanvas(bytes)) return file
  // An archive without entries starts with `PK\x05\x06`, so it isn't rejected here as a foreign
  // format.
  if (!startsWith(bytes, 'PK\x03\x04') && !startsWith(bytes, 'PK\x05\x06')) {
    throw new FigFormatError('unsupported-format', "This isn't a .fig file")
  }
  let canvas: Uint8Array | null = null
  for (const { name, data } of readZip(bytes, codecs.inflateRaw)) {
    if (name === 'canvas.fig') canvas = data
    else if (name === 'thumbnail.png') file.thumbnail = data
    else if (name === 'meta.json') file.meta = parseJsonObject(data)
    else if (name.startsWith(IMAGES) && name.length > IMAGES.length) {
      // `images/ab` is stored as `ab`. The bare folder entry `images/`, which the writer adds, has
      // nothing after the prefix and is skipped.
      file.images.set(name.slice(IMAGES.length), data)
    }
  }
  if (!canvas) throw new FigFormatError('corrupt', 'The .fig file has no canvas.fig')
  return { ...file, canvas }
}

/**
 * Unreadable metadata counts as absent, so a damaged `meta.json` doesn't prevent reading the
 * canvas.
 */
function parseJsonObject(data: Uint8Array): Record<string, unknown> | null {
  try {
    const meta = JSON.parse(new TextDecoder().decode(data))
    return typeof meta === 'object' ? meta : null
  } catch {
    return null
  }
}

export function writeFigFile(file: FigFile, options: { date: Date }): Uint8Array {
  let { meta } = file
  if (meta && !file.thumbnail) {
    const blank = {
      thumbnail_size: { width: 1, height: 1 },
      render_coordinates: { x: 0, y: 0, width: 1, height: 1 },
    }
    // The sizes must match the single pixel that is written below. The copies leave the caller's
    // `meta` unchanged and keep other fields of `client_meta`.
    meta = { ...meta, client_meta: { ...(meta.client_meta as object), ...blank } }
  }
  return writeZip(
    [
      { name: 'canvas.fig', data: file.canvas },
      { name: 'thumbnail.png', data: file.thumbnail ?? base64ToBytes(BLANK_PNG) },
      ...(meta ? [{ name: 'meta.json', data: new TextEncoder().encode(JSON.stringify(meta)) }] : []),
      { name: IMAGES, data: new Uint8Array() },
      ...[...file.images].map(([name, data]) => ({ name: IMAGES + name, data })),
    ],
    options,
  )
}
