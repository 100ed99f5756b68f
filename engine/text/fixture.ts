import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { startTextEngine, type Texts } from './texts.ts'

/** Starts the text engine in Node.js with the built-in fonts registered as Inter, for tests and benchmarks. */
export async function startTextInNode(): Promise<Texts> {
  const wasm = createRequire(import.meta.url).resolve('harfbuzzjs/dist/harfbuzz.wasm')
  const faces = ['InterVariable.ttf', 'InterVariable-Italic.ttf']
  const bytes = await Promise.all(
    faces.map(async (name) => new Uint8Array(await readFile(new URL(`./faces/${name}`, import.meta.url)))),
  )
  const texts = await startTextEngine(await readFile(wasm), bytes)
  for (const style of ['Regular', 'Medium', 'Semi Bold', 'Bold']) texts.fonts.bind('Inter', style, 0)
  texts.fonts.bind('Inter', 'Italic', 1)
  return texts
}

/** Creates a font whose glyphs differ from those of any substitute: the built-in italic, enlarged by a fifth. */
export async function createEnlargedItalicFont(): Promise<Uint8Array> {
  const bytes = await readFile(new URL('./faces/InterVariable-Italic.ttf', import.meta.url))
  const unitsPerEm = bytes.readUInt32BE(bytes.indexOf('head') + 8) + 18
  bytes.writeUInt16BE(Math.round(bytes.readUInt16BE(unitsPerEm) / 1.2), unitsPerEm)
  return new Uint8Array(bytes)
}

/** Returns the built-in upright font with some of its tables replaced or added. */
export async function createFontWithTables(replacedTables: Record<string, Uint8Array>): Promise<Uint8Array> {
  const bytes = await readFile(new URL('./faces/InterVariable.ttf', import.meta.url))
  const all = new Map<string, Uint8Array>()
  for (let i = 0; i < bytes.readUInt16BE(4); i++) {
    const at = 12 + i * 16
    const from = bytes.readUInt32BE(at + 8)
    all.set(bytes.toString('latin1', at, at + 4), bytes.subarray(from, from + bytes.readUInt32BE(at + 12)))
  }
  for (const [tag, table] of Object.entries(replacedTables)) all.set(tag, table)
  const head = Buffer.alloc(12 + all.size * 16)
  bytes.copy(head, 0, 0, 4)
  head.writeUInt16BE(all.size, 4)
  const parts: Uint8Array[] = [head]
  let length = head.length
  ;[...all]
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .forEach(([tag, table], i) => {
      const at = 12 + i * 16
      head.write(tag, at, 'latin1')
      head.writeUInt32BE(length, at + 8)
      head.writeUInt32BE(table.length, at + 12)
      const padded = new Uint8Array(Math.ceil(table.length / 4) * 4)
      padded.set(table)
      parts.push(padded)
      length += padded.length
    })
  return new Uint8Array(Buffer.concat(parts))
}

/** Index of the space glyph in the built-in font. */
const SPACE_GLYPH = 1777

/** Creates a font that contains only the given characters, all with the same glyph. */
export function createFontWithCharacters(characters: string): Promise<Uint8Array> {
  const points = [...new Set(characters)].map((letter) => letter.codePointAt(0)!).sort((a, b) => a - b)
  const fields = [12 << 16, 16 + points.length * 12, 0, points.length]
  const groups = points.flatMap((point) => [point, point, point === 32 ? SPACE_GLYPH : 20])
  const cmap = Buffer.alloc(12 + (fields.length + groups.length) * 4)
  cmap.set([0, 0, 0, 1, 0, 3, 0, 10, 0, 0, 0, 12])
  ;[...fields, ...groups].forEach((value, i) => void cmap.writeUInt32BE(value, 12 + i * 4))
  return createFontWithTables({ cmap })
}
