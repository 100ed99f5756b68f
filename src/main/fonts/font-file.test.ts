/*
 * Builds small font files from facts written in the tests, saves them in a temporary folder and
 * checks what `parseFontFile` and `readFontData` make of them. In most tests the path is the same:
 * facts go through the fixture into bytes, `save` turns the bytes into a file, and the parsed
 * faces are compared with plain values. The tests share the folder and the counter that names the
 * files, and the folder is deleted after the last test.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, describe, expect, test } from 'vitest'
import { createTestFont, createTestFontFile, type FontFacts } from '../../shared/fonts/fixture.ts'
import { parseFontFile, readFontData } from './font-file.ts'

const folder = mkdtempSync(join(tmpdir(), 'faces-'))
afterAll(() => rmSync(folder, { recursive: true }))

let count = 0
const save = (bytes: Uint8Array) => {
  const path = join(folder, `${count++}.ttf`)
  writeFileSync(path, bytes)
  return path
}
/**
 * Shortens each face to family/style/weight, with an "i" after the weight for italic: an italic
 * bold instance of Var reads "Var/Bold/700i".
 */
const listed = async (...fonts: FontFacts[]) => {
  const faces = await parseFontFile(save(createTestFontFile(...fonts)), 'user')
  return faces.map((face) => `${face.family}/${face.style}/${face.weight}${face.italic ? 'i' : ''}`)
}

/**
 * In a row of `names`, the fourth number selects the role of the text: 16 and 17 win over 1 and 2,
 * so "Foo Light"/"Regular" is listed as Foo/Light. An instance refers to its name by the same
 * number. Its values follow the order of `axes`: 450.5 is rounded to 451, and 0.5 on the `ital`
 * axis doesn't count as italic.
 */
const CASES: [what: string, font: FontFacts, faces: string[]][] = [
  [
    'prefers the typographic names',
    {
      names: [
        [3, 1, 1033, 1, 'Foo Light'],
        [3, 1, 1033, 2, 'Regular'],
        [3, 1, 1033, 16, 'Foo'],
        [3, 1, 1033, 17, 'Light'],
      ],
      os2: { weight: 300 },
    },
    ['Foo/Light/300'],
  ],
  [
    'a face without a style is Regular, weight 0 is 400',
    { names: [[3, 1, 1033, 1, 'Foo']], os2: { weight: 0 } },
    ['Foo/Regular/400'],
  ],
  [
    'a font with the oblique bit is italic',
    { names: [[3, 1, 1033, 1, 'Foo']], os2: { weight: 400, selection: 1 << 9 } },
    ['Foo/Regular/400i'],
  ],
  [
    'a short OS/2 table has no oblique bit',
    { names: [[3, 1, 1033, 1, 'Foo']], os2: { weight: 400, length: 62 } },
    ['Foo/Regular/400'],
  ],
  ['ignores hidden families', { names: [[3, 1, 1033, 1, '.Hidden']] }, []],
  [
    'prefers English names, then Unicode names, then other languages',
    {
      names: [
        [1, 0, 0, 1, 'Mac'],
        [3, 1, 1031, 1, 'Deutsch'],
        [0, 3, 0, 1, 'Any'],
        [3, 1, 1033, 1, 'English'],
      ],
    },
    ['English/Regular/400'],
  ],
  ['old Macintosh names', { names: [[1, 0, 0, 1, 'Caf\u00e9']] }, ['Caf\u00e9/Regular/400']],
  ['ignores names in a symbol encoding', { names: [[3, 0, 1033, 1, 'Dings']] }, []],
  [
    'lists the named instances of a variable font',
    {
      names: [
        [3, 1, 1033, 1, 'Var'],
        [3, 1, 1033, 256, 'Light'],
        [3, 1, 1033, 257, 'Bold'],
        [3, 1, 1033, 258, 'Half'],
      ],
      axes: ['wght', 'ital'],
      instances: [
        [256, 300, 0],
        [257, 700, 1],
        [258, 450.5, 0.5],
      ],
    },
    ['Var/Light/300', 'Var/Bold/700i', 'Var/Half/451'],
  ],
  [
    'a variable font without instances',
    { names: [[3, 1, 1033, 1, 'Var']], axes: ['wght'] },
    ['Var/Regular/400'],
  ],
]

test.each(CASES)('%s', async (_, font, faces) => {
  expect(await listed(font)).toEqual(faces)
})

describe('a collection', () => {
  const fonts = ['A', 'B', 'C'].map(
    (name): FontFacts => ({ names: [[3, 1, 1033, 1, name]], os2: { weight: 500 } }),
  )

  test('lists each font, and an extracted font keeps its index', async () => {
    const path = save(createTestFontFile(...fonts))
    const faces = await parseFontFile(path, 'system')
    expect(faces.map((face) => [face.family, face.collectionIndex])).toEqual([
      ['A', 0],
      ['B', 1],
      ['C', 2],
    ])
    expect(new Set(faces.map((face) => face.id)).size).toBe(3)
    // The extracted collection has three entries that all point to font C, so index 2 still works
    // and parsing lists C three times.
    const cut = save(await readFontData(path, 2))
    const alone = await parseFontFile(cut, 'system')
    expect(alone.map((face) => face.family)).toEqual(['C', 'C', 'C'])
    await expect(readFontData(path, 5)).rejects.toThrow('fonts: face 5 is not in the collection')
  })

  test("returns the whole file if the font's tables are truncated", async () => {
    const bytes = createTestFontFile(...fonts)
    // Without its last 8 bytes, the file ends before a table of font 2 does. Extraction gives up
    // on that and falls back to the whole file.
    const short = bytes.slice(0, bytes.length - 8)
    expect(await readFontData(save(short), 2)).toEqual(short)
  })
})

test("reads no more than the file's size for a table that claims gigabytes", async () => {
  const bytes = createTestFont('Foo')
  // The first table record follows the 12-byte header, and its length field is 12 bytes into the
  // record. The reader cuts the claimed length down to what the file has left.
  new DataView(bytes.buffer).setUint32(12 + 12, 0xfffffff0)
  expect((await parseFontFile(save(bytes), 'user')).map((face) => face.family)).toEqual(['Foo'])
})

test('finds no fonts in other files', async () => {
  expect(await parseFontFile(save(new Uint8Array(5)), 'user')).toEqual([])
  expect(await parseFontFile(save(new TextEncoder().encode('<!doctype html><p>hello')), 'user')).toEqual([])
})

// The keys of `bytes` are positions in the OS/2 table. The code page bits start at byte 78, so
// 0x80 there sets the highest bit of a 32-bit number, and 1 at byte 81 adds the lowest. The length
// of 86 makes the table long enough to contain them.
test.each([
  ['by its family class', { 30: 12 }, true],
  ['by its PANOSE family type', { 32: 5 }, true],
  ['by its only code page', { 78: 0x80 }, true],
  ['but not by one of several code pages', { 78: 0x80, 81: 1 }, undefined],
])('recognises a symbol font %s', async (_, bytes, symbols) => {
  const font = createTestFontFile({
    names: [[3, 1, 1033, 1, 'Foo']],
    os2: { weight: 400, length: 86, bytes },
  })
  expect((await parseFontFile(save(font), 'user'))[0]?.symbols).toBe(symbols)
})
