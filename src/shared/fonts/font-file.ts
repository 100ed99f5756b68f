import { type FontFaceEntry, isSfntVersion } from './face.ts'

/** Reads the names and properties of the faces in a font file. */

/** The most faces of a collection that are listed. */
const MAX_FACES = 64
/**
 * The most bytes of a table that are read. The tables that describe a face are much smaller, so larger ones are damaged
 * or malicious.
 */
const MAX_TABLE_BYTES = 4 << 20

export interface FontReader {
  /** Reads up to `length` bytes at `position`. Returns fewer if the file ends earlier. */
  read(position: number, length: number): Promise<DataView>
}

interface Table {
  tag: string
  checksum: number
  offset: number
  length: number
}

export const isCollection = (header: DataView): boolean => header.getUint32(0) === 0x74746366 // "ttcf"

/**
 * Returns the faces in a font file. Each named instance of a variable font counts as a face. `idOf` returns the id for
 * a font by its index in a collection.
 */
export async function readFontFaces(
  font: FontReader,
  source: FontFaceEntry['source'],
  idOf: (index: number) => string,
): Promise<FontFaceEntry[]> {
  const header = await font.read(0, 12)
  if (header.byteLength < 12) return []
  let offsets = [0]
  if (isCollection(header)) {
    const list = await font.read(12, Math.min(header.getUint32(8), MAX_FACES) * 4)
    offsets = Array.from({ length: list.byteLength >> 2 }, (_, i) => list.getUint32(i * 4))
  }
  const faces: FontFaceEntry[] = []
  for (const [index, offset] of offsets.entries()) {
    const directory = await readTableDirectory(font, offset)
    if (directory)
      faces.push(...(await readFacesFromTables(font, directory.tables, idOf(index), source, index)))
  }
  return faces
}

/** Reads the list of a font's tables. Returns null if there is no font at this offset. */
export async function readTableDirectory(
  { read }: FontReader,
  offset: number,
): Promise<{ head: DataView; tables: Table[] } | null> {
  const head = await read(offset, 12)
  if (head.byteLength < 12 || !isSfntVersion(head.getUint32(0))) return null
  const records = await read(offset + 12, head.getUint16(4) * 16)
  const tables = Array.from({ length: Math.floor(records.byteLength / 16) }, (_, i) => ({
    tag: readAscii(records, i * 16, 4),
    checksum: records.getUint32(i * 16 + 4),
    offset: records.getUint32(i * 16 + 8),
    length: records.getUint32(i * 16 + 12),
  }))
  return { head, tables }
}

async function readFacesFromTables(
  { read }: FontReader,
  tables: Table[],
  id: string,
  source: FontFaceEntry['source'],
  collectionIndex: number,
): Promise<FontFaceEntry[]> {
  const table = async (tag: string, most = MAX_TABLE_BYTES) => {
    const found = tables.findLast((entry) => entry.tag === tag)
    return found && read(found.offset, Math.min(found.length, most))
  }
  const nameTable = await table('name')
  if (!nameTable) return []
  const names = readNameTable(nameTable)
  const family = names.get(16) ?? names.get(1)
  if (!family || family.startsWith('.')) return []
  const style = names.get(17) ?? names.get(2) ?? 'Regular'

  let [weight, stretch, italic] = [400, 5, isItalicStyle(style)]
  const os2 = await table('OS/2', 82)
  if (os2 && os2.byteLength >= 8) {
    weight = os2.getUint16(4) || 400
    stretch = os2.getUint16(6) || 5
    if (os2.byteLength >= 64) italic ||= (os2.getUint16(62) & 0x0201) !== 0
  }
  const face: FontFaceEntry = {
    id,
    family,
    style,
    postscriptName: names.get(6) ?? '',
    weight,
    italic,
    stretch,
    source,
    collectionIndex,
    ...(os2 && isSymbolFont(os2) && { symbols: true }),
  }
  const fvar = await table('fvar')
  if (!fvar) return [face]
  const instances = readNamedInstances(fvar, names).map(({ style, weight, italic }) => ({
    ...face,
    style,
    weight: weight ?? face.weight,
    italic: italic ?? (face.italic || isItalicStyle(style)),
    variable: true,
  }))
  return instances.length > 0 ? instances : [{ ...face, variable: true }]
}

const SYMBOLIC_CLASS = 12
const PICTORIAL_KIND = 5
const ONLY_SYMBOL_PAGE = 2 ** 31

/**
 * Whether a font contains symbols instead of letters. Fonts state this in one of three places: the family class, the
 * PANOSE kind or the code pages.
 */
const isSymbolFont = (os2: DataView) =>
  os2.byteLength >= 64 &&
  (os2.getUint8(30) === SYMBOLIC_CLASS ||
    os2.getUint8(32) === PICTORIAL_KIND ||
    (os2.byteLength >= 82 && os2.getUint32(78) === ONLY_SYMBOL_PAGE))

const isItalicStyle = (style: string) => /italic|oblique/i.test(style)

const readAscii = (view: DataView, at: number, length: number) => {
  let text = ''
  for (let i = 0; i < length; i++) text += String.fromCharCode(view.getUint8(at + i))
  return text
}

interface Instance {
  style: string
  weight: number | undefined
  italic: boolean | undefined
}

function readNamedInstances(fvar: DataView, names: ReadonlyMap<number, string>): Instance[] {
  if (fvar.byteLength < 16) return []
  const [start, axisCount, axisSize] = [fvar.getUint16(4), fvar.getUint16(8), fvar.getUint16(10)]
  const [count, size] = [fvar.getUint16(12), fvar.getUint16(14)]
  const axes: string[] = []
  for (let a = 0; a < axisCount && start + a * axisSize + 4 <= fvar.byteLength; a++) {
    axes.push(readAscii(fvar, start + a * axisSize, 4))
  }
  const instances: Instance[] = []
  for (let i = 0; i < count; i++) {
    const at = start + axisCount * axisSize + i * size
    if (at + 4 + axisCount * 4 > fvar.byteLength) break
    const style = names.get(fvar.getUint16(at))
    if (!style) continue
    const coordinate = (tag: string) => {
      const axis = axes.indexOf(tag)
      return axis < 0 ? undefined : fvar.getInt32(at + 4 + axis * 4) / 65536
    }
    const [weight, slant] = [coordinate('wght'), coordinate('ital')]
    instances.push({
      style,
      weight: weight === undefined ? undefined : Math.round(weight),
      italic: slant === undefined ? undefined : slant > 0.5,
    })
  }
  return instances
}

/**
 * Returns the best text for each name id: English for Windows if possible, then Unicode, then other languages for
 * Windows, then old Macintosh encodings.
 */
function readNameTable(table: DataView): Map<number, string> {
  const names = new Map<number, string>()
  if (table.byteLength < 6) return names
  const scores = new Map<number, number>()
  const strings = table.getUint16(4)
  for (let i = 0; i < table.getUint16(2); i++) {
    const at = 6 + i * 12
    if (at + 12 > table.byteLength) break
    const word = (n: number) => table.getUint16(at + n * 2)
    const [platform, encoding, language, nameId, length] = [word(0), word(1), word(2), word(3), word(4)]
    const from = strings + word(5)
    if (from + length > table.byteLength) continue
    const score = rateNameEncoding(platform, encoding, language, length)
    if (score <= (scores.get(nameId) ?? -1)) continue
    const text = score === 0 ? readAscii(table, from, length) : readUtf16(table, from, length)
    if (!text) continue
    names.set(nameId, text)
    scores.set(nameId, score)
  }
  return names
}

/** Rates an entry of the name table; higher is better. Returns -1 for encodings that aren't supported. */
function rateNameEncoding(platform: number, encoding: number, language: number, length: number): number {
  const even = length % 2 === 0
  if (platform === 3 && even && (encoding === 1 || encoding === 10)) return language === 1033 ? 3 : 1
  if (platform === 0 && even) return 2
  return platform === 1 && encoding === 0 && language === 0 ? 0 : -1
}

function readUtf16(view: DataView, offset: number, length: number): string {
  let text = ''
  for (let i = 0; i < length; i += 2) text += String.fromCharCode(view.getUint16(offset + i))
  return text
}
