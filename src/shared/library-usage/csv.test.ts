/*
 * Sends names through writing, parsing and unprotecting, then parses line ends and gaps that the
 * writer doesn't produce.
 */
import { expect, test } from 'vitest'
import { formatCsv, parseCsv, unprotectCell } from './csv.ts'

test('names are read as they were written, and spreadsheets run none as a formula', () => {
  const names = ['Plain', 'a,b', 'say "hi"', 'two\r\nlines', '=SUM(A1)', '+1', '-1', '@me', '\tx', '']
  const text = formatCsv(
    ['name', 'n'],
    names.map((name, n) => [name, n]),
  )
  expect(parseCsv(text).map(({ name }) => unprotectCell(name!))).toEqual(names)
  for (const cell of parseCsv(text)) expect(cell.name).not.toMatch(/^[=+\-@\t]/)
})

test('other programs’ files are read as well', () => {
  // The first \r ends the row, \r\n and \n end two empty rows that are skipped.
  expect(parseCsv('a,b,c\n1,"x\ny",3\r\r\n\n4')).toEqual([
    { a: '1', b: 'x\ny', c: '3' },
    { a: '4', b: '', c: '' },
  ])
  expect(parseCsv('\n\n')).toEqual([])
})
