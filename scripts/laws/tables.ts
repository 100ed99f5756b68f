import { decodeCsvText, readCsvPosts } from '../../src/shared/social/csv.ts'
import { Fault, type PropertyTest } from './law.ts'

interface Case {
  /** The format of the file: cell delimiter, line ending, whether all cells are quoted, and the character encoding. */
  form: { delimiter: string; end: string; isQuoted: boolean; encoding: 'utf-8' | 'utf-16le' }
  columns: string[]
  rows: string[][]
}

const BITS = [
  ...['Hello', 'Sale, 50% off', 'a;b', 'He said "hi"', 'line\nbreak', 'İstanbul', '', '5" pipe'],
  ...['"quoted"', 'x\n\ny', '1,5 €', '  spaced', '日本', '=SUM(1)', 'end"', '"', 'tab\there'],
]

/** Writes the table as spreadsheet programs do: cells that contain a delimiter, a quote or a line break are quoted. */
function encodeCsv({ form, columns, rows }: Case): Uint8Array {
  const { delimiter, end, isQuoted, encoding } = form
  const cell = (text: string) =>
    isQuoted || [delimiter, '"', '\n'].some((sign) => text.includes(sign))
      ? `"${text.replaceAll('"', '""')}"`
      : text
  const text = [columns, ...rows].map((row) => row.map(cell).join(delimiter) + end).join('')
  return encoding === 'utf-8' ? Buffer.from(text) : Buffer.from(`\uFEFF${text}`, 'utf16le')
}

/**
 * Writes a random table in one of several CSV formats and imports it as posts, which must get the texts of the table.
 */
export const csvImport: PropertyTest<Case> = {
  generateCase(d) {
    const delimiter = d.of([',', ',', ';', '\t'])
    const isQuoted = d.is(0.4)
    // Column names may contain other delimiters only if they are quoted. Otherwise, the import would use the wrong
    // delimiter for the whole file.
    const signed = isQuoted ? ['Price, net', 'a;b;c'] : delimiter === ',' ? ['Price, net'] : []
    const others = ['id', 'price', ...signed]
    const columns = [
      ...new Set([d.of(['headline', 'caption', 'alt']), ...d.some(['caption', 'alt', ...others])]),
    ]
    const cell = () => d.some(BITS, 2).join(' ')
    return {
      form: { delimiter, end: d.of(['\r\n', '\n']), isQuoted, encoding: d.of(['utf-8', 'utf-16le']) },
      columns: d.is(0.3) ? columns.slice(0, 1) : columns,
      rows: Array.from({ length: d.int(1, 5) }, () => columns.map(cell)),
    }
  },
  checkCase(testCase) {
    const columns = testCase.columns
    const rows = testCase.rows.map((row) => row.slice(0, columns.length))
    const read = readCsvPosts(decodeCsvText(encodeCsv({ ...testCase, rows })))
    if ('error' in read) throw new Fault(`it is refused: ${read.error}`)
    const filled = rows.filter((row) => row.some((cell) => cell.trim()))
    if (read.posts.length !== filled.length) throw new Fault(`rows: ${read.posts.length} of ${filled.length}`)
    for (const [i, { values, caption, altText }] of read.posts.entries())
      for (const [name, text] of Object.entries({ headline: values.headline, caption, alt: altText })) {
        const given = filled[i]![columns.indexOf(name)]?.trim() ?? ''
        if ((text ?? '') !== given) throw new Fault(`another ${name}: ${JSON.stringify([text, given])}`)
      }
  },
}
