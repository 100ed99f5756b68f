/*
 * Passes small HTML strings to `parseSpreadsheetTable` and checks the cell texts, the null for
 * other markup and the `cut` flag.
 */
import { expect, it } from 'vitest'
import { parseSpreadsheetTable } from './table.ts'

const table = (rows: string) => `<table>${rows}</table>`

// In the case with spans, "a" covers two rows, so the second one starts with an empty text before
// "c". The row without cells is skipped, and the last is padded to three columns.
it.each([
  [
    'wrapped, with breaks and references',
    `<html><head><title>x</title><meta charset="utf-8"><style>td>b{}</style></head><body><!-- <p> -->\n${table('<TR><TH> a\n <b>b</b><br>c </TH><td>&#x41;&AMP;&#0;&odd;&Uuml;&frac12;&euro;</td></TR>')}</body></html>`,
    [['a b\nc', 'A&&#0;&odd;Ü½€']],
  ],
  [
    'with spans and short rows',
    table('<tr><td rowspan="2">a<td colspan=2>b<tr><td>c<td>d<tr><tr><td>e'),
    [
      ['a', 'b', ''],
      ['', 'c', 'd'],
      ['e', '', ''],
    ],
  ],
  ['with paragraphs', table('<tr><td><p>a</p> <p>b</p>'), [['a\nb']]],
  ['among other markup', `<p>Prices</p>${table('<tr><td>a')}`, null],
  ['twice', table('<tr><td>a').repeat(2), null],
  ['signed by a spreadsheet', `<google-sheets-html-origin>${table('<tr><td>a')}<p>`, [['a']]],
  ['without cells', table('<tr></tr>'), null],
])('a table %s', (_name, html, rows) =>
  expect(parseSpreadsheetTable(html)).toEqual(rows && { rows, cut: false }),
)

// 200 × 100 makes 20,000 cells. The 101st row would exceed the limit of 10,000, so 100 rows stay.
// The other two cases reach the limit for rows or columns.
it.each([
  [600, 1, [500, 1]],
  [1, 600, [1, 500]],
  [200, 100, [100, 100]],
])('cuts %i × %i cells to what a grid can take, and says so', (down, across, size) => {
  const { rows, cut } = parseSpreadsheetTable(table(`<tr>${'<td>x'.repeat(across)}`.repeat(down)))!
  expect([[rows.length, rows[0].length], cut]).toEqual([size, true])
})
