import { createHash } from 'node:crypto'
import { open } from 'node:fs/promises'
import { type CharacterRanges, readCharacterRanges } from '../../shared/fonts/character-coverage.ts'
import type { FontFaceEntry } from '../../shared/fonts/face.ts'
import {
  type FontReader,
  isCollection,
  readFontFaces,
  readTableDirectory,
} from '../../shared/fonts/font-file.ts'

/** Reads font files on this device, and extracts single fonts from collections. */

/**
 * Maximum size of an extracted font, in bytes. Tables may overlap in a file, so a small file could claim to contain a
 * huge font.
 */
const MAX_FONT_BYTES = 512 << 20

interface OpenFont extends FontReader {
  size: number
}

/**
 * Returns an ID for a font in a file, which stays the same as long as path and index do. It needs no escaping in CSS
 * strings.
 */
const faceId = (path: string, index: number): string =>
  `f${createHash('sha1').update(path).digest('hex').slice(0, 24)}-${index}`

async function withOpenFont<T>(path: string, use: (font: OpenFont) => Promise<T>): Promise<T> {
  const file = await open(path, 'r')
  try {
    const { size } = await file.stat()
    return await use({
      size,
      async read(position, length) {
        const wanted = Math.max(0, Math.min(length, size - position))
        const bytes = new Uint8Array(wanted)
        const { bytesRead } = wanted ? await file.read(bytes, 0, wanted, position) : { bytesRead: 0 }
        return new DataView(bytes.buffer, 0, bytesRead)
      },
    })
  } finally {
    await file.close()
  }
}

/** Lists the fonts in a file. Each named instance of a variable font counts as a font. */
export const parseFontFile = (path: string, source: 'system' | 'user'): Promise<FontFaceEntry[]> =>
  withOpenFont(path, (font) => readFontFaces(font, source, (index) => faceId(path, index)))

/** Reads which characters a font can draw. */
export const readSigns = (path: string, index: number): Promise<CharacterRanges> =>
  withOpenFont(path, (font) => readCharacterRanges(font, index))

/**
 * Returns the data of one font in a file. For a collection of fonts, the result is a smaller collection that contains
 * only this font; if it can't be extracted, the whole file is returned.
 */
export function readFontData(path: string, faceIndex: number): Promise<Uint8Array> {
  return withOpenFont(path, async (font) => {
    const header = await font.read(0, 12)
    const whole = async () => toBytes(await font.read(0, font.size))
    if (header.byteLength < 12 || !isCollection(header)) return whole()
    if (faceIndex >= header.getUint32(8)) throw new Error(`fonts: face ${faceIndex} is not in the collection`)
    const entry = await font.read(12 + faceIndex * 4, 4)
    const face =
      entry.byteLength === 4 ? await extractFaceAsCollection(font, entry.getUint32(0), faceIndex) : null
    return face ?? whole()
  })
}

const toBytes = (view: DataView) =>
  new Uint8Array(view.buffer as ArrayBuffer, view.byteOffset, view.byteLength)
const alignToFour = (n: number) => (n + 3) & ~3

/**
 * Extracts one font from a collection. The result is a collection too, in which every index up to `faceIndex` refers to
 * that font. Callers can therefore use the index from the original file.
 */
async function extractFaceAsCollection(
  font: OpenFont,
  faceOffset: number,
  faceIndex: number,
): Promise<Uint8Array | null> {
  const directory = await readTableDirectory(font, faceOffset)
  // The new collection needs four bytes for each index, so a false index could make it huge.
  if (!directory || faceIndex >= 1 << 16) return null
  const { head, tables } = directory
  const start = 12 + 4 * (faceIndex + 1)
  let end = alignToFour(start + 12 + 16 * tables.length)
  const places: number[] = []
  for (const { offset: from, length } of tables) {
    if (from + length > font.size) return null
    places.push(end)
    end = alignToFour(end + length)
    if (end > MAX_FONT_BYTES) return null
  }
  const bytes = new Uint8Array(end)
  const out = new DataView(bytes.buffer)
  out.setUint32(0, 0x74746366)
  out.setUint32(4, 0x00010000)
  out.setUint32(8, faceIndex + 1)
  for (let i = 0; i <= faceIndex; i++) out.setUint32(12 + i * 4, start)
  bytes.set(toBytes(head), start)
  for (const [i, { tag, checksum, offset: from, length }] of tables.entries()) {
    const at = start + 12 + i * 16
    const place = places[i] as number
    for (let c = 0; c < 4; c++) out.setUint8(at + c, tag.charCodeAt(c))
    out.setUint32(at + 4, checksum)
    out.setUint32(at + 8, place)
    out.setUint32(at + 12, length)
    const table = await font.read(from, length)
    if (table.byteLength < length) return null
    bytes.set(toBytes(table), place)
  }
  return bytes
}
