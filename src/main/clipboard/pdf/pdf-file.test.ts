/*
 * Tests how PDF data is read, from single values up to the first page. The files are built in
 * memory without a table of object positions, so each test of a whole file also depends on the
 * search for objects. Node's zlib supplies the decompression.
 */
import { deflateSync, inflateSync } from 'node:zlib'
import { expect, it } from 'vitest'
import { decodeAscii85 } from './filters.ts'
import { isStream, Lexer, type PdfValue } from './lexer.ts'
import { PdfFile } from './pdf-file.ts'
import { pdfOf, streamOf } from './testing.ts'

const bytes = (text: string) => Buffer.from(text, 'latin1')
const read = (text: string) => new Lexer(bytes(text)).nextValue()
const open = (file: Uint8Array) => new PdfFile(file, (data) => inflateSync(data))
/**
 * Gives null if the value isn't a stream, but an empty text if its filters can't be applied.
 */
const content = (file: PdfFile, value: PdfValue | undefined) => {
  const stream = file.get(value)
  return isStream(stream) ? Buffer.from(file.decode(stream) ?? []).toString('latin1') : null
}

// "12 0 R" is a reference, while the same numbers without the R stay numbers. An odd hex digit is
// completed with 0, so "<7>" is byte 0x70, "p".
it.each<[string, PdfValue]>([
  ['[12 0 R 12 0 -.5 4. true null]', [{ ref: 12 }, 12, 0, -0.5, 4, true, null]],
  ['/A#20B', { name: 'A B' }],
  ['/A#', { name: 'A#' }],
  ['(a(b)c)', { str: 'a(b)c' }],
  ['(a\\)b\\101\\\r\nc)', { str: 'a)bAc' }],
  ['<48656C6C6F>', { str: 'Hello' }],
  ['<48656C6C6F', { str: 'Hello' }],
  ['<7>', { str: 'p' }],
  ['% a remark\n<< /A 1 stray /A 2 /B >>', { dict: new Map([['A', 2]]) }],
  ['[1 (open', [1, { str: 'open' }]],
])('reads %s', (text, value) => {
  expect(read(text)).toEqual(value)
})

it('reads 20,000 nested arrays or dictionaries without overflowing the stack', () => {
  expect(read('['.repeat(20_000))).toBeInstanceOf(Array)
  expect(read('<</A'.repeat(20_000))).toHaveProperty('dict')
})

it('finds streams with any line endings, and with wrong lengths', () => {
  // The first length is a reference and the second exceeds the file, so both streams end at the
  // "endstream" marker, less the line break before it. The third length is correct and excludes
  // the space.
  const file = open(
    pdfOf(
      '<< /Length 9 0 R >>\nstream\r\none\r\nendstream',
      '<< /Length 999 >> stream\ntwo\nendstream',
      '<< /Length 3 >> stream\rsix endstream',
      '(old)',
    ),
  )
  expect([1, 2, 3].map((ref) => content(file, { ref }))).toEqual(['one', 'two', 'six'])
})

it('prefers the later definition of an object, and a plain one to one in a compressed stream', () => {
  // The pairs "7 0" and "8 8" give object numbers and offsets, counted from First, which skips
  // these 8 bytes.
  const packed = deflateSync('7 0 8 8 (packed) (also)')
  const file = open(
    Buffer.concat([
      bytes('%PDF-1.7\n7 0 obj (first) endobj 7 0 obj (second) endobj\n'),
      bytes(
        `9 0 obj << /Type /ObjStm /N 2 /First 8 /Filter /FlateDecode /Length ${packed.length} >> stream\n`,
      ),
      packed,
      bytes('\nendstream endobj'),
    ]),
  )
  expect(file.get({ ref: 7 })).toEqual({ str: 'second' })
  expect(file.get({ ref: 8 })).toEqual({ str: 'also' })
})

it("decodes a stream's filters in order", () => {
  expect(Buffer.from(decodeAscii85(bytes('<~87cURD]j7BEbo7~>'))).toString()).toBe('Hello world')
  // The hex digits must be decoded before the data can be inflated; the reverse order would fail.
  const hex = `${deflateSync('drawn').toString('hex')}>`
  const file = open(
    pdfOf(streamOf(hex, '/Filter [/ASCIIHexDecode /Fl]'), streamOf('x', '/Filter /LZWDecode')),
  )
  expect(content(file, { ref: 1 })).toBe('drawn')
  expect(content(file, { ref: 2 })).toBe('')
})

it('finds the first page with the properties inherited from its parents', () => {
  const box = (page: ReturnType<PdfFile['firstPage']>) => page?.get('MediaBox')
  const tree = open(
    pdfOf(
      '<< /Type /Catalog /Pages 2 0 R >>',
      '<< /Type /Pages /Kids [3 0 R] /MediaBox [1] /Rotate 90 >>',
      '<< /Type /Pages /Kids [4 0 R 5 0 R] /MediaBox [2] >>',
      '<< /Type /Page >>',
      '<< /Type /Page /MediaBox [3] >>',
    ),
  ).firstPage()
  // The nearer parent's box replaces the root's, while Rotate comes from the root because nothing
  // below sets it.
  expect(box(tree)).toEqual([2])
  expect(tree?.get('Rotate')).toBe(90)
  // Without a catalog, the first page in the file is taken.
  expect(box(open(pdfOf('<< /Type /Page /MediaBox [1] >>', '<< /Type /Page >>')).firstPage())).toEqual([1])
  // The node is its own child, so only the limit on levels ends the descent.
  const circle = pdfOf('<< /Type /Catalog /Pages 2 0 R >>', '<< /Type /Pages /Kids [2 0 R] /Parent 2 0 R >>')
  expect(open(circle).firstPage()).toBeNull()
})
