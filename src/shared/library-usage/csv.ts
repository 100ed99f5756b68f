/** Matches a text that spreadsheets would run as a formula. */
const FORMULA = /^[=+\-@\t\r]/
/** Matches a formula that `escapeCsvCell` has disabled with a leading apostrophe. */
const PROTECTED_FORMULA = /^'[=+\-@\t\r]/
const QUOTED = /[",\r\n]/

function escapeCsvCell(value: string | number): string {
  if (typeof value === 'number') return String(value)
  const text = FORMULA.test(value) ? `'${value}` : value
  return QUOTED.test(text) ? `"${text.replaceAll('"', '""')}"` : text
}

/**
 * Returns rows as CSV, after a line with the names of the columns. Texts that look like formulas get a leading
 * apostrophe, so that spreadsheets don't run them.
 */
export const formatCsv = (
  columns: readonly string[],
  rows: readonly (readonly (string | number)[])[],
): string => [columns, ...rows].map((row) => `${row.map(escapeCsvCell).join(',')}\r\n`).join('')

/** Removes the apostrophe that `formatCsv` adds to texts that look like formulas. */
export const unprotectCell = (text: string): string => (PROTECTED_FORMULA.test(text) ? text.slice(1) : text)

/**
 * Parses CSV with a header line. Each row becomes an object with the column names as keys. Empty lines are skipped, and
 * missing cells are empty texts.
 */
export function parseCsv(text: string): Record<string, string>[] {
  const [header, ...rows] = parseRows(text).filter((row) => row.length > 1 || row[0] !== '')
  if (!header) return []
  return rows.map((row) => Object.fromEntries(header.map((name, at) => [name, row[at] ?? ''])))
}

function parseRows(text: string): string[][] {
  const rows: string[][] = []
  let row: string[] = []
  let read = ''
  let quoted = false
  const endRow = () => {
    rows.push([...row, read])
    row = []
    read = ''
  }
  for (let at = 0; at < text.length; at++) {
    const char = text[at]!
    if (quoted) {
      if (char !== '"') read += char
      else if (text[at + 1] === '"') {
        read += '"'
        at++
      } else quoted = false
    } else if (char === '"') quoted = true
    else if (char === ',') {
      row.push(read)
      read = ''
    } else if (char === '\n' || char === '\r') {
      if (char === '\r' && text[at + 1] === '\n') at++
      endRow()
    } else read += char
  }
  if (read !== '' || row.length > 0) endRow()
  return rows
}
