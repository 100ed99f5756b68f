/*
 * Checks the way from a spreadsheet's bytes or clipboard text to posts and cells: decoding,
 * splitting into rows, matching the header to columns, and reporting errors. Most cases are tables
 * of small inputs that differ in one detail. The locale is shared state, and the expected error
 * messages are in English, so a test that switches it has to switch it back.
 */
import { expect, test } from 'vitest'
import { registerCatalogue, setLocale } from '../i18n/index.ts'
import { TR } from '../i18n/tr/index.ts'
import {
  decodeCsvText,
  type ParsedCsvPosts,
  parseCsv,
  parsePastedCells,
  readCsvPosts,
  unquotePastedCell,
} from './csv.ts'

// The first row alone decides the delimiter: "a;b,c;d" has two semicolons and one comma, so the
// semicolon wins. On a tie the comma is kept. A quote opens a quoted cell only where the cell is
// still empty, so the one in 5" is plain text.
test.each<[string, string, string[][]]>([
  [
    'semicolons of a comma-decimal locale',
    '\uFEFFa;b,c;d\r\n1;2;3',
    [
      ['a', 'b,c', 'd'],
      ['1', '2', '3'],
    ],
  ],
  ['as many of both', 'a;b,c\n', [['a;b', 'c']]],
  ['line breaks and quotes in quotes', '"a\nb","say ""hi""",c', [['a\nb', 'say "hi"', 'c']]],
  ['a quote inside a field', '5" pipe,x', [['5" pipe', 'x']]],
  ['blank lines, an open quote', '\n\na,b\n\n"c,d\n', [['a', 'b'], ['c,d\n']]],
])('%s', (_, text, rows) => {
  expect(parseCsv(text)).toEqual(rows)
})

// The last case isn't valid UTF-8, so strict decoding throws and the Turkish Windows encoding is
// used.
test.each<[string, number[]]>([
  ['UTF-8', [0xc5, 0x9e, 0xc3, 0xb6, 0x6c, 0xc4, 0xb1]],
  ['UTF-8 with its mark', [0xef, 0xbb, 0xbf, 0xc5, 0x9e, 0xc3, 0xb6, 0x6c, 0xc4, 0xb1]],
  ['UTF-16', [0xff, 0xfe, 0x5e, 0x01, 0xf6, 0x00, 0x6c, 0x00, 0x31, 0x01]],
  ["a Turkish system's own letters", [0xde, 0xf6, 0x6c, 0xfd]],
])('a file in %s', (_, bytes) => {
  expect(decodeCsvText(Uint8Array.from(bytes))).toBe('Şölı')
})

// The comma in "Yaz, güz" must never split the cell, even in a file with one column, where no
// delimiter is detected. In the last case, the commas and the line break in the quoted header must
// not affect the detection either.
test.each([
  'caption\talt\nYaz, güz\tx',
  'sep=;\r\ncaption;alt,x\r\nYaz, güz;x',
  '\r\ncaption\r\nYaz, güz\r\n',
  '"caption"\n"Yaz, güz"',
  '"Price, net, ""new""\n(€)";caption\n5;Yaz, güz',
])('cells of %j', (text) => {
  expect(readCsvPosts(text)).toMatchObject({ posts: [{ caption: 'Yaz, güz' }] })
})

test('accepts column names as shown in the table of posts, but prefers the standard names', () => {
  registerCatalogue('tr', TR)
  setLocale('tr')
  const values = (text: string) => (readCsvPosts(text) as ParsedCsvPosts).posts[0]!.values
  expect(values('Call to Action,Headline\nBuy,New')).toEqual({ cta: 'Buy', headline: 'New' })
  expect(values('Eylem çağrısı;BAŞLIK\nAl;Yeni')).toEqual({ cta: 'Al', headline: 'Yeni' })
  // Both columns match `cta`. The exact name wins, although the label comes first.
  expect(values('Call to action,cta\nBuy,Go')).toEqual({ cta: 'Go' })
  setLocale('en')
})

test('ignores upper and lower case in the header, and reports errors', () => {
  expect(readCsvPosts(' Headline ;Caption;Hashtags;Price\nŞölen;"İki\nsatır";#yaz, güz kış;5')).toEqual({
    columns: ['headline', 'caption', 'hashtags'],
    others: ['Price'],
    posts: [
      {
        values: { headline: 'Şölen' },
        caption: 'İki\nsatır',
        hashtags: ['yaz', 'güz', 'kış'],
        altText: '',
        product: '',
        brand: '',
      },
    ],
  })
  // A header without rows is valid and gives no posts, unlike a file without any text.
  expect(readCsvPosts('headline,caption')).toMatchObject({ posts: [] })
  expect(readCsvPosts('\n\n')).toEqual({ error: 'The file is empty' })
  expect(readCsvPosts('price\n5')).toEqual({
    error:
      'No known column in the first row (headline, body, cta, label, caption, hashtags, alt, product, brand)',
  })
  // The header doesn't count towards the limit of 500.
  expect(readCsvPosts(`caption\n${'x\n'.repeat(501)}`)).toEqual({
    error: 'At most 500 rows (this file has 501)',
  })
})

test('skips blank rows, and reports the row of an unclosed quote', () => {
  // More blank rows than the limit allows, to show that they are dropped before rows are counted.
  const blank = ';;\r\n'.repeat(600)
  const captions = (text: string) => {
    const read = readCsvPosts(text)
    return 'error' in read ? read.error : read.posts.map(({ caption }) => caption)
  }
  // The row with "Deniz" has an alternative text, so it is kept with an empty caption.
  expect(captions(`${blank}caption;alt;cta\r\nYaz;;\r\n${blank};Deniz;\r\n ; ;\r\n`)).toEqual(['Yaz', ''])
  // The blank line counts as row 2 and the cell with a line break as one row, which makes the open
  // quote row 4. The space after the closed quote isn't mistaken for text.
  expect(captions('caption,alt\n\n"Yaz\nGüz" ,x\n"Kış,y\nBahar,z\n')).toBe('A quote in row 4 never closes')
  // The next quoted cell closes the quote, so the text in between would be lost.
  expect(captions('caption,alt\n"Yaz,x\nGüz,y\n"Kış",z\n')).toBe('A quote in row 2 never closes')
})

test.each<[string, string[][] | null]>([
  ['one word', null],
  ['two\nlines', null],
  [
    'a\tb\r\n"c\nd"\te\r\n',
    [
      ['a', 'b'],
      ['c\nd', 'e'],
    ],
  ],
  ['a\nb\n', [['a'], ['b']]],
])('pasting %j', (text, grid) => {
  expect(parsePastedCells(text)).toEqual(grid)
})

// The text must equal the parsed cell when that is quoted again. With " and more" after the
// closing quote it doesn't, so the result is null.
test.each([
  ['"two\nlines"', 'two\nlines'],
  ['"a ""quoted"" word\r\nand more"\r\n', 'a "quoted" word\r\nand more'],
  ['"one line"', null],
  ['two\nlines', null],
  ['"Hello,"\nshe said. "Bye."', null],
  ['"two\nlines" and more', null],
  ['"c\nd"\te', null],
])('pasting %j as one cell', (text, cell) => {
  expect(unquotePastedCell(text, '<html><body><table border="0"><tr><td>')).toBe(cell)
})

test('a pasted quotation with line breaks keeps its quotes', () => {
  const text = '"Best coffee in town!\nI come every day."'
  expect(unquotePastedCell(text, '')).toBeNull()
  expect(unquotePastedCell(text, '<p>"Best coffee in town!<br>I come every day."</p>')).toBeNull()
  expect(unquotePastedCell(text, '<span data-sheets-root="1">Best coffee')).toBe(text.slice(1, -1))
})
