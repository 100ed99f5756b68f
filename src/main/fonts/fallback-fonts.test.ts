import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hasCharacter, readCharacterRanges } from '../../shared/fonts/character-coverage.ts'
import type { FontFaceEntry } from '../../shared/fonts/face.ts'
import { FallbackFonts } from './fallback-fonts.ts'
import { readSigns } from './font-file.ts'

const inter = join(import.meta.dirname, '../../../engine/text/faces/InterVariable.ttf')
const u16 = (...values: number[]) => values.flatMap((v) => [(v >> 8) & 255, v & 255])
const u32 = (...values: number[]) => values.flatMap((v) => u16(v >>> 16, v & 0xffff))

/**
 * Returns the ranges of characters that are read from a font. The font contains only the given character map ("cmap"
 * table).
 */
const signsIn = async (...map: number[]) => {
  const bytes = Uint8Array.from([
    ...u32(0x10000),
    ...u16(1, 0, 0, 0),
    ...[...'cmap'].map((letter) => letter.charCodeAt(0)),
    ...u32(0, 28, map.length),
    ...map,
  ])
  const read = async (at: number, length: number) =>
    new DataView(bytes.buffer, Math.min(at, bytes.length), Math.max(0, Math.min(length, bytes.length - at)))
  return [...(await readCharacterRanges({ read }, 0))]
}

test('reads from a font file which characters the font has', async () => {
  const signs = await readSigns(inter, 0)
  expect([...'Aşğ₺Жé'].every((sign) => hasCharacter(signs, sign.codePointAt(0)!))).toBe(true)
  expect([...'𝑥漢ꦗᏣ'].some((sign) => hasCharacter(signs, sign.codePointAt(0)!))).toBe(false)

  // Adjacent ranges are joined. Character 0x43 is mapped to glyph 0, the box for missing characters, so it counts as
  // missing.
  const groups = [0x41, 0x42, 7, 0x43, 0x45, 0, 0x1d400, 0x1d4ff, 20]
  const long = [...u16(0, 1, 3, 10), ...u32(12), ...u16(12, 0), ...u32(52, 0, 3, ...groups)]
  expect(await signsIn(...long)).toEqual([0x41, 0x42, 0x44, 0x45, 0x1d400, 0x1d4ff])
  // an older format of the table: one range is mapped by an offset, the other by a list in which the second character
  // is missing
  const short = u16(
    4,
    0,
    0,
    6,
    0,
    0,
    0,
    0x42,
    0x52,
    0xffff,
    0,
    0x41,
    0x50,
    0xffff,
    10,
    0,
    1,
    0,
    4,
    0,
    5,
    0,
    6,
  )
  expect(await signsIn(...u16(0, 1, 3, 1), ...u32(12), ...short)).toEqual([
    0x41, 0x42, 0x50, 0x50, 0x52, 0x52,
  ])
  // The table claims to be longer than the file.
  expect(await signsIn(...long.slice(0, 40))).toEqual([])
})

test('finds the most ordinary font that has a character', async () => {
  const face = (id: string, more: Partial<FontFaceEntry> = {}): FontFaceEntry => ({
    id,
    family: id,
    style: 'Regular',
    weight: 400,
    italic: false,
    source: 'system',
    collectionIndex: 0,
    ...more,
  })
  const signs = new FallbackFonts((id) => ({ path: id === 'gone' ? '/nowhere.ttf' : inter, index: 0 }))
  const faces = [
    face('bold', { weight: 700 }),
    face('slanted', { italic: true }),
    face('LastResort'),
    face('gone'),
    face('plain'),
  ]
  expect((await signs.findFontWith(0x20ba, faces))?.id).toBe('plain')
  expect(await signs.findFontWith(0x1d465, faces)).toBeNull()
})
