/*
 * Checks that a font is read the same way alone, inside a collection and after extraction, and
 * that other bytes give null rather than an exception.
 */
import { readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { extractFromCollection, readFontFile } from './font-file.ts'

const face = new Uint8Array(await readFile(new URL('./faces/InterVariable.ttf', import.meta.url)))

/** Creates a font collection that contains the font as its second member. */
function collection(): Uint8Array {
  // The 12-byte collection header plus two 4-byte member offsets.
  const head = 20
  const bytes = new Uint8Array(head + face.length)
  bytes.set(face, head)
  const view = new DataView(bytes.buffer)
  view.setUint32(0, 0x74746366)
  view.setUint32(8, 2)
  view.setUint32(12, head)
  view.setUint32(16, head)
  // Table offsets count from the start of the whole file, so each one grows by the 20 bytes now in
  // front of the font.
  for (let i = 0; i < view.getUint16(head + 4); i++) {
    const at = head + 12 + i * 16 + 8
    view.setUint32(at, view.getUint32(at) + head)
  }
  return bytes
}

test('a font in a collection is read like a separate font file', () => {
  const known = readFontFile(face, 0)
  expect(known).toMatchObject({ upem: 2048, axes: [{ tag: 'opsz' }, { tag: 'wght', min: 100, max: 900 }] })
  expect(readFontFile(collection(), 1)).toEqual(known)
  expect(readFontFile(extractFromCollection(collection(), 1), 0)).toEqual(known)
  // Valid indexes are 0 and 1, so 2 is the first one out of range.
  expect(readFontFile(collection(), 2)).toBeNull()
})

// Empty input fails with a RangeError at the first read, while the text is rejected by its first
// four bytes.
test.each([
  ['nothing', new Uint8Array(0)],
  ['a text', new TextEncoder().encode('not a font, but long enough to look like one')],
  ['the first half of a font', face.slice(0, 300)],
])('%s is no font', (_, bytes) => expect(readFontFile(bytes, 0)).toBeNull())
