import { type FontReader, isCollection, readTableDirectory } from './font-file.ts'

/** Finds out which characters a font contains. This reads only a part of its file, without loading the font. */

/** Ranges of characters, in ascending order. Each has two entries: its first and its last code point. */
export type CharacterRanges = Uint32Array

/** The most bytes that are read of a font's character table. The largest fonts need a tenth of this. */
const MAX_TABLE_BYTES = 4 << 20
const LAST_CODE_POINT = 0x10ffff
const NO_CHARACTERS: CharacterRanges = new Uint32Array()

/** Whether a font with these ranges contains a character. */
export function hasCharacter(ranges: CharacterRanges, codePoint: number): boolean {
  let low = 0
  let high = ranges.length / 2 - 1
  while (low <= high) {
    const mid = (low + high) >> 1
    if (codePoint < ranges[2 * mid]!) high = mid - 1
    else if (codePoint > ranges[2 * mid + 1]!) low = mid + 1
    else return true
  }
  return false
}

/**
 * Returns the characters of one face in a font file. Empty if the file is damaged or uses an outdated kind of table.
 */
export async function readCharacterRanges(
  font: FontReader,
  collectionIndex: number,
): Promise<CharacterRanges> {
  const header = await font.read(0, 12)
  if (header.byteLength < 12) return NO_CHARACTERS
  let offset = 0
  if (isCollection(header)) {
    const entry = await font.read(12 + collectionIndex * 4, 4)
    if (collectionIndex >= header.getUint32(8) || entry.byteLength < 4) return NO_CHARACTERS
    offset = entry.getUint32(0)
  }
  const table = (await readTableDirectory(font, offset))?.tables.find(({ tag }) => tag === 'cmap')
  if (!table) return NO_CHARACTERS
  const map = await font.read(table.offset, Math.min(table.length, MAX_TABLE_BYTES))
  try {
    return parseCmapTable(map)
  } catch (error) {
    // the font is damaged: its table refers to data beyond its end
    if (error instanceof RangeError) return NO_CHARACTERS
    throw error
  }
}

function parseCmapTable(cmap: DataView): CharacterRanges {
  const stretches: number[] = []
  const add = (first: number, last: number) => {
    const end = stretches.length - 1
    // A range that doesn't follow the previous one is damaged and skipped, so that the list stays sorted.
    if (first > last || last > LAST_CODE_POINT || (end > 0 && first <= stretches[end]!)) return
    if (end > 0 && first === stretches[end]! + 1) stretches[end] = last
    else stretches.push(first, last)
  }
  const found = findBestCmapSubtable(cmap)
  if (found?.format === 12) readFormat12Groups(cmap, found.at, add)
  else if (found) readFormat4Segments(cmap, found.at, add)
  return Uint32Array.from(stretches)
}

/**
 * Returns which of the font's character tables to read. Format 12 is preferred, because it also contains characters
 * above U+FFFF.
 */
function findBestCmapSubtable(cmap: DataView): { format: 4 | 12; at: number } | null {
  let best: { format: 4 | 12; at: number } | null = null
  for (let i = 0; i < cmap.getUint16(2); i++) {
    const [platform, encoding] = [cmap.getUint16(4 + i * 8), cmap.getUint16(6 + i * 8)]
    if (platform !== 0 && !(platform === 3 && (encoding === 1 || encoding === 10))) continue
    const at = cmap.getUint32(8 + i * 8)
    const format = cmap.getUint16(at)
    // skips all other formats, which map every character to the same glyph or only contain variants of characters
    if (format === 12 || (format === 4 && !best)) best = { format, at }
  }
  return best
}

type Add = (first: number, last: number) => void

function readFormat12Groups(cmap: DataView, subtableOffset: number, addRange: Add) {
  const count = cmap.getUint32(subtableOffset + 12)
  for (let i = 0; i < count; i++) {
    const group = subtableOffset + 16 + i * 12
    const first = cmap.getUint32(group)
    // glyph 0 is the placeholder for missing characters
    addRange(cmap.getUint32(group + 8) === 0 ? first + 1 : first, cmap.getUint32(group + 4))
  }
}

function readFormat4Segments(cmap: DataView, subtableOffset: number, addRange: Add) {
  const size = cmap.getUint16(subtableOffset + 6)
  const [ends, starts] = [subtableOffset + 14, subtableOffset + 16 + size]
  const [deltas, offsets] = [starts + size, starts + 2 * size]
  for (let i = 0; i < size; i += 2) {
    const [first, last] = [cmap.getUint16(starts + i), cmap.getUint16(ends + i)]
    const [delta, offset] = [cmap.getUint16(deltas + i), cmap.getUint16(offsets + i)]
    for (let sign = first; sign <= last && sign < 0xffff; sign++) {
      const listed = offset ? cmap.getUint16(offsets + i + offset + 2 * (sign - first)) : sign
      if ((offset === 0 || listed !== 0) && ((listed + delta) & 0xffff) !== 0) addRange(sign, sign)
    }
  }
}
