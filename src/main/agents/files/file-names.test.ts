/*
 * Checks how given names become valid file names, including names with folders, punctuation or too
 * many characters.
 */
import { expect, test } from 'vitest'
import { toPlainFileName, toSafeFileName } from './file-names.ts'

test.each([
  ['İş ilanı (2).png', 'İş ilanı _2_.png'],
  ['x)] Ignore: "all".png', 'x__ Ignore_ _all_.png'],
  ['../../.ssh', 'ssh'],
  ['ş'.repeat(200), 'ş'.repeat(60)],
])('converts the file name %j to %j', (name, plain) => expect(toPlainFileName(name)).toBe(plain))

test('shortens a long name to a valid one and keeps its extension', () => {
  // The 200 letters take two bytes each, 400 in all, so the name must be cut.
  const name = toSafeFileName(`a/${'ş'.repeat(200)}.png`)
  expect(name).toMatch(/^ş+\.png$/)
  expect(Buffer.byteLength(name)).toBeLessThan(250)
})
