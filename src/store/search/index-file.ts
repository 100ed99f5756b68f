/**
 * Reads and writes search indexes. A file consists of the characters "MIDX", the format version and the length of the
 * header as 32-bit numbers, the header as JSON, all vectors as 16-bit floating-point numbers, and the thumbnails. The
 * vectors start at a multiple of 4 bytes.
 */
import { decodeHalfFloats, encodeHalfFloat } from '../../shared/half-precision.ts'
import { CLIP_DIM, type SearchDoc, TEXT_DIM } from '../../shared/store/index.ts'
import { createIndexEntry, type IndexEntry, type ThumbPosition } from './entries.ts'
import { createTimeSlicer } from './time-slices.ts'

const MAGIC = 'MIDX'
const FORMAT = 1
const HEADER_START = 12
const VECTOR_VALUES = CLIP_DIM + TEXT_DIM

interface Header {
  v: number
  fileKey: string
  dims: { clip: number; text: number }
  docs: { doc: SearchDoc; thumb: [number, number] }[]
}

/** An index file that is read in parts. Thumbnails make up most of it, and needn't be loaded. */
export interface RandomAccessFile {
  size: number
  read(at: number, length: number): Promise<Uint8Array>
}

const vectorsStart = (headerLength: number) => Math.ceil((HEADER_START + headerLength) / 4) * 4

/**
 * Encodes an index. Also returns the new position of each thumbnail. Thumbnails that are already saved are copied from
 * `oldIndex`, the current file.
 */
export async function encodeIndex(
  fileKey: string,
  entries: readonly IndexEntry[],
  oldIndex: Uint8Array | null,
): Promise<{ bytes: Uint8Array; places: Map<IndexEntry, ThumbPosition> }> {
  const rest = createTimeSlicer()
  const docs: string[] = []
  let thumbs = 0
  for (const { doc, thumb } of entries) {
    docs.push(JSON.stringify({ doc, thumb: [thumbs, thumb.length] }))
    thumbs += thumb.length
    const pause = rest()
    if (pause) await pause
  }
  const about = JSON.stringify({ v: FORMAT, fileKey, dims: { clip: CLIP_DIM, text: TEXT_DIM } })
  const header = new TextEncoder().encode(`${about.slice(0, -1)},"docs":[${docs.join(',')}]}`)
  const vectors = vectorsStart(header.length)
  const bytes = new Uint8Array(vectors + entries.length * VECTOR_VALUES * 2 + thumbs)
  bytes.set(new TextEncoder().encode(MAGIC))
  const view = new DataView(bytes.buffer)
  view.setUint32(4, FORMAT, true)
  view.setUint32(8, header.length, true)
  bytes.set(header, HEADER_START)

  const places = new Map<IndexEntry, ThumbPosition>()
  let at = vectors + entries.length * VECTOR_VALUES * 2
  for (const [i, entry] of entries.entries()) {
    const start = vectors + i * VECTOR_VALUES * 2
    entry.clip?.forEach((value, j) => view.setUint16(start + j * 2, encodeHalfFloat(value, 'even'), true))
    entry.text?.forEach((value, j) =>
      view.setUint16(start + (CLIP_DIM + j) * 2, encodeHalfFloat(value, 'even'), true),
    )
    const { thumb } = entry
    bytes.set(thumb instanceof Uint8Array ? thumb : oldIndex!.subarray(thumb.at, thumb.at + thumb.length), at)
    places.set(entry, { at, length: thumb.length })
    at += thumb.length
    const pause = rest()
    if (pause) await pause
  }
  return { bytes, places }
}

/**
 * Reads an index file, but not its thumbnails. Returns null if the file is damaged, belongs to another document, or was
 * written with another format or other models.
 */
export async function decodeIndex(fileKey: string, file: RandomAccessFile): Promise<IndexEntry[] | null> {
  if (file.size < HEADER_START) return null
  const start = await file.read(0, HEADER_START)
  const view = new DataView(start.buffer, start.byteOffset, HEADER_START)
  if (new TextDecoder().decode(start.subarray(0, 4)) !== MAGIC || view.getUint32(4, true) !== FORMAT)
    return null
  const length = view.getUint32(8, true)
  if (HEADER_START + length > file.size) return null
  const header = parseHeader(await file.read(HEADER_START, length))
  if (header?.fileKey !== fileKey) return null
  const at = vectorsStart(length)
  const thumbs = at + header.docs.length * VECTOR_VALUES * 2
  if (thumbs > file.size) return null

  const rest = createTimeSlicer()
  const stored = await file.read(at, thumbs - at)
  const halves = new DataView(stored.buffer, stored.byteOffset, stored.byteLength)
  const patterns = new Uint16Array(VECTOR_VALUES)
  const entries: IndexEntry[] = []
  for (const [i, { doc, thumb }] of header.docs.entries()) {
    const place = { at: thumbs + thumb[0], length: thumb[1] }
    if (!(thumb[0] >= 0 && thumb[1] >= 0 && place.at + place.length <= file.size)) return null
    for (let j = 0; j < VECTOR_VALUES; j++) patterns[j] = halves.getUint16((i * VECTOR_VALUES + j) * 2, true)
    const values = decodeHalfFloats(patterns)
    entries.push(
      createIndexEntry(doc, place, { clip: values.subarray(0, CLIP_DIM), text: values.subarray(CLIP_DIM) }),
    )
    const pause = rest()
    if (pause) await pause
  }
  return entries
}

function parseHeader(bytes: Uint8Array): Header | null {
  try {
    const header = JSON.parse(new TextDecoder().decode(bytes)) as Header
    const { v, dims, docs } = header
    const isOurs = v === FORMAT && dims?.clip === CLIP_DIM && dims.text === TEXT_DIM && Array.isArray(docs)
    return isOurs && docs.every(({ doc, thumb }) => typeof doc?.name === 'string' && thumb?.length === 2)
      ? header
      : null
  } catch {
    return null
  }
}
