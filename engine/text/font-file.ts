import type { Axis, FaceMetrics, NamedInstance } from './text-types.ts'

/** Names, metrics and axes read from a font file, without its glyphs. */
export interface FontFileInfo {
  family: string
  style: string
  upem: number
  metrics: FaceMetrics
  axes: Axis[]
  named: NamedInstance[]
}

const TTC = 0x74746366
const SFNT_VERSIONS = new Set([0x00010000, 0x4f54544f, 0x74727565, 0x74797031])

/**
 * Reads a font file, or the font at `index` in a collection. Returns null if the bytes aren't a font or the collection
 * has no such member.
 */
export function readFontFile(bytes: Uint8Array, index: number): FontFileInfo | null {
  try {
    return parseFontFile(new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength), index)
  } catch (error) {
    // A broken font: one of its tables has offsets past the end of the file
    if (error instanceof RangeError) return null
    throw error
  }
}

/** Returns a table of a font, such as "GSUB". Call this only for fonts that `readFontFile` accepts. */
export const fontTableOf = (bytes: Uint8Array, index: number, tag: string): DataView | undefined =>
  readTables(new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength), index)?.get(tag)

function readTables(file: DataView, index: number): Map<string, DataView> | null {
  let start = 0
  if (file.getUint32(0) === TTC) {
    if (index < 0 || index >= file.getUint32(8)) return null
    start = file.getUint32(12 + index * 4)
  }
  if (!SFNT_VERSIONS.has(file.getUint32(start))) return null
  const tables = new Map<string, DataView>()
  const count = file.getUint16(start + 4)
  for (let i = 0; i < count; i++) {
    const at = start + 12 + i * 16
    const tag = String.fromCharCode(
      file.getUint8(at),
      file.getUint8(at + 1),
      file.getUint8(at + 2),
      file.getUint8(at + 3),
    )
    const length = Math.min(file.getUint32(at + 12), file.byteLength - file.getUint32(at + 8))
    tables.set(tag, new DataView(file.buffer, file.byteOffset + file.getUint32(at + 8), length))
  }
  return tables
}

function parseFontFile(file: DataView, index: number): FontFileInfo | null {
  const tables = readTables(file, index)
  const head = tables?.get('head')
  const hhea = tables?.get('hhea')
  if (!head || !hhea || !tables?.get('cmap')) return null
  const upem = head.getUint16(18) || 1000
  const names = createNameLookup(tables.get('name'))
  const { axes, named } = readVariations(tables.get('fvar'), names)
  return {
    family: names(16) ?? names(1) ?? '',
    style: names(17) ?? names(2) ?? 'Regular',
    upem,
    metrics: readMetrics(upem, hhea, tables.get('OS/2'), tables.get('post')),
    axes,
    named,
  }
}

/**
 * Extracts one font from a font collection, because the drawing library only reads the first font of a file. Puts the
 * font's table directory in front of the whole collection instead of copying its tables.
 */
export function extractFromCollection(bytes: Uint8Array, index: number): Uint8Array {
  const file = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  if (file.getUint32(0) !== TTC) return bytes
  const start = file.getUint32(12 + index * 4)
  const count = file.getUint16(start + 4)
  const length = 12 + count * 16
  const result = new Uint8Array(length + bytes.length)
  result.set(bytes.subarray(start, start + length))
  result.set(bytes, length)
  const directory = new DataView(result.buffer)
  for (let at = 20; at < length; at += 16) directory.setUint32(at, directory.getUint32(at) + length)
  return result
}

/** Reads the vertical metrics. Fonts have up to three sets of them; this chooses the same one as browsers. */
function readMetrics(upem: number, hhea: DataView, os2?: DataView, post?: DataView): FaceMetrics {
  let ascent = hhea.getInt16(4)
  let descent = -hhea.getInt16(6)
  let lineGap = hhea.getInt16(8)
  const useTypo = os2 && os2.byteLength >= 74 && (os2.getUint16(62) & 128) !== 0
  if (os2 && os2.byteLength >= 78 && (useTypo || (!ascent && !descent))) {
    ascent = os2.getInt16(68)
    descent = -os2.getInt16(70)
    lineGap = os2.getInt16(72)
    if (!ascent && !descent) {
      ascent = os2.getUint16(74)
      descent = os2.getUint16(76)
      lineGap = 0
    }
  }
  const tall = os2 && os2.getUint16(0) >= 2 && os2.byteLength >= 90
  const thickness = post?.getInt16(10) || upem / 20
  return {
    ascent: ascent / upem,
    descent: descent / upem,
    lineGap: Math.max(0, lineGap) / upem,
    capHeight: ((tall && os2.getInt16(88)) || ascent * 0.7) / upem,
    xHeight: ((tall && os2.getInt16(86)) || ascent * 0.5) / upem,
    // The font gives the middle of the underline, with positive values above the baseline
    underlineOffset: post ? -post.getInt16(8) / upem : 0.1,
    underlineThickness: thickness / upem,
    strikeOffset: (os2 ? os2.getInt16(28) : upem * 0.3) / upem,
    strikeThickness: (os2?.getInt16(26) || thickness) / upem,
  }
}

function createNameLookup(table?: DataView): (id: number) => string | undefined {
  const names = new Map<number, { rank: number; text: string }>()
  if (table) {
    const count = table.getUint16(2)
    const strings = table.getUint16(4)
    for (let i = 0; i < count; i++) {
      const at = 6 + i * 12
      const platform = table.getUint16(at)
      const id = table.getUint16(at + 6)
      const english = platform === 3 && table.getUint16(at + 4) === 0x409
      const rank = english ? 3 : platform === 3 ? 2 : platform === 1 ? 1 : 0
      if ((names.get(id)?.rank ?? -1) >= rank) continue
      const length = table.getUint16(at + 8)
      const from = strings + table.getUint16(at + 10)
      let text = ''
      if (platform === 1)
        for (let j = 0; j < length; j++) text += String.fromCharCode(table.getUint8(from + j))
      else for (let j = 0; j + 1 < length; j += 2) text += String.fromCharCode(table.getUint16(from + j))
      names.set(id, { rank, text })
    }
  }
  return (id) => names.get(id)?.text
}

function readVariations(fvar: DataView | undefined, names: (id: number) => string | undefined) {
  const axes: Axis[] = []
  const named: NamedInstance[] = []
  if (!fvar) return { axes, named }
  const fixed = (at: number) => fvar.getInt32(at) / 65536
  const first = fvar.getUint16(4)
  const axisCount = fvar.getUint16(8)
  const axisSize = fvar.getUint16(10)
  for (let i = 0; i < axisCount; i++) {
    const at = first + i * axisSize
    const tag = String.fromCharCode(
      fvar.getUint8(at),
      fvar.getUint8(at + 1),
      fvar.getUint8(at + 2),
      fvar.getUint8(at + 3),
    )
    axes.push({
      tag,
      name: names(fvar.getUint16(at + 18)) ?? tag,
      min: fixed(at + 4),
      default: fixed(at + 8),
      max: fixed(at + 12),
    })
  }
  const instanceCount = fvar.getUint16(12)
  const instanceSize = fvar.getUint16(14)
  for (let i = 0; i < instanceCount; i++) {
    const at = first + axisCount * axisSize + i * instanceSize
    named.push({
      name: names(fvar.getUint16(at)) ?? '',
      values: axes.map((_, a) => fixed(at + 4 + a * 4)),
    })
  }
  return { axes, named }
}
