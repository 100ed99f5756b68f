/** Creates small font files for tests. They contain the tables that describe a face, but no glyphs. */

export interface FontFacts {
  /**
   * The entries of the font's name table. The ids of the platform, the encoding, the language and the name are numbers
   * defined by the font format.
   */
  names: [platform: number, encoding: number, language: number, id: number, text: string][]
  os2?: {
    weight: number
    width?: number
    selection?: number
    length?: number
    bytes?: Record<number, number>
  }
  axes?: string[]
  /** Named instances of a variable font: the name id of the style, followed by one value for each axis. */
  instances?: number[][]
}

const utf16 = (text: string) => [...text].flatMap((c) => [c.charCodeAt(0) >> 8, c.charCodeAt(0) & 255])
const u16 = (...values: number[]) => values.flatMap((v) => [(v >> 8) & 255, v & 255])
const u32 = (...values: number[]) => values.flatMap((v) => u16((v >>> 16) & 0xffff, v & 0xffff))
const tag = (text: string) => [...text].map((c) => c.charCodeAt(0))

function createFontTables({ names, os2, axes, instances }: FontFacts): [string, number[]][] {
  const records: number[] = []
  const strings: number[] = []
  for (const [platform, encoding, language, id, text] of names) {
    const bytes = platform === 1 ? tag(text) : utf16(text)
    records.push(...u16(platform, encoding, language, id, bytes.length, strings.length))
    strings.push(...bytes)
  }
  const tables: [string, number[]][] = [
    ['name', [...u16(0, names.length, 6 + records.length), ...records, ...strings]],
  ]
  if (os2) {
    const table = new Array(os2.length ?? 78).fill(0)
    table.splice(4, 4, ...u16(os2.weight, os2.width ?? 5))
    if (table.length >= 64) table.splice(62, 2, ...u16(os2.selection ?? 0))
    tables.push(['OS/2', Object.assign(table, os2.bytes)])
  }
  if (axes) {
    const list = instances ?? []
    const header = u16(1, 0, 16, 2, axes.length, 20, list.length, 4 + axes.length * 4)
    const records = axes.flatMap((axis) => [...tag(axis), ...new Array(16).fill(0)])
    const named = list.flatMap(([id, ...values]) => [
      ...u16(id as number, 0),
      ...values.flatMap((v) => u32(Math.round(v * 65536) >>> 0)),
    ])
    tables.push(['fvar', [...header, ...records, ...named]])
  }
  return tables
}

/** Returns a font file, or a collection if there are several fonts. */
export function createTestFontFile(...fonts: FontFacts[]): Uint8Array {
  const collection = fonts.length > 1
  const bytes: number[] = collection
    ? [...tag('ttcf'), ...u32(0x10000, fonts.length), ...fonts.flatMap(() => u32(0))]
    : []
  for (const [i, font] of fonts.entries()) {
    const start = bytes.length
    if (collection) bytes.splice(12 + i * 4, 4, ...u32(start))
    const tables = createFontTables(font)
    bytes.push(...u32(0x10000), ...u16(tables.length, 0, 0, 0))
    let place = start + 12 + tables.length * 16
    for (const [name, table] of tables) {
      bytes.push(...tag(name), ...u32(0, place, table.length))
      place += (table.length + 3) & ~3
    }
    for (const [, table] of tables) bytes.push(...table, ...new Array(-table.length & 3).fill(0))
  }
  return Uint8Array.from(bytes)
}

/** Returns a font file with English names and no special properties. */
export const createTestFont = (family: string, style = 'Regular', weight = 400): Uint8Array =>
  createTestFontFile({
    names: [
      [3, 1, 1033, 1, family],
      [3, 1, 1033, 2, style],
      [3, 1, 1033, 6, `${family}-${style}`.replaceAll(' ', '')],
    ],
    os2: { weight },
  })
