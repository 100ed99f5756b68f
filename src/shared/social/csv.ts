import type { Brand, Product } from '../brands/records.ts'
import { t } from '../i18n/index.ts'
import { normalizeForSearch } from '../store/browse.ts'
import { normalizeHashtags } from './captions.ts'
import { ROLE_LABEL, TEXT_ROLES, type TextRole } from './slots.ts'

/** Reads social media posts from the rows of a spreadsheet. */

const CSV_COLUMNS = [...TEXT_ROLES, 'caption', 'hashtags', 'alt', 'product', 'brand'] as const
export type CsvColumn = (typeof CSV_COLUMNS)[number]
/** The columns into which users can paste cells, in the application's table of posts. */
export const PASTABLE_COLUMNS = [...TEXT_ROLES, 'caption', 'hashtags', 'alt'] as const
export type CellColumn = (typeof PASTABLE_COLUMNS)[number]
/** Names of the columns as users see them, in English. */
export const COLUMN_LABEL: Readonly<Record<CsvColumn, string>> = {
  headline: ROLE_LABEL.headline,
  body: ROLE_LABEL.body,
  cta: ROLE_LABEL.cta,
  label: ROLE_LABEL.label,
  caption: 'Caption',
  hashtags: 'Hashtags',
  alt: 'Alternative text',
  product: 'Product',
  brand: 'Brand',
}

const MAX_CSV_ROWS = 500

/**
 * Decodes a spreadsheet's file. Many spreadsheets still save in the encoding of the system instead of UTF-8. If the
 * bytes aren't valid UTF-8, they are read as Turkish Windows text, whose encoding also contains the letters of Western
 * Europe.
 */
export function decodeCsvText(bytes: Uint8Array): string {
  const [first, second] = bytes
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes)
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(bytes)
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return new TextDecoder('windows-1254').decode(bytes)
  }
}

/**
 * Splits CSV text into rows of cells. Cells in quotes may contain delimiters and line breaks. Blank lines are skipped.
 */
export const parseCsv = (text: string, delimiter?: string): string[][] => splitCsvRows(text, delimiter).rows

interface Rows {
  rows: string[][]
  /** Number of the row with an unclosed quote, as a spreadsheet would number it. Null if all quotes are closed. */
  openRow: number | null
}

/**
 * Returns the character that separates the cells of the first row. Returns null if that row has only one cell, because
 * the text of a single column may contain any character.
 */
function detectDelimiter(text: string): string | null {
  const unquoted = text.replace(/(?<![^,;\t\r\n"])"[^"]*"/g, '""')
  const [first = ''] = unquoted.match(/[^\r\n]+/) ?? []
  const count = (sign: string) => first.split(sign).length
  const most = [',', ';', '\t'].reduce((best, sign) => (count(sign) > count(best) ? sign : best))
  return count(most) > 1 ? most : null
}

function splitCsvRows(csv: string, delimiter?: string): Rows {
  const text = csv.replace(/^\uFEFF/, '')
  const ends = delimiter ?? detectDelimiter(text)
  const rows: string[][] = []
  let row: string[] = []
  let field = ''
  let quoted = false
  let number = 1
  let openRow: number | null = null
  /** Whether the text in quotes contains a line break. */
  let isLong = false
  const endRow = () => {
    number++
    row.push(field)
    if (row.length > 1 || field) rows.push(row)
    row = []
    field = ''
  }
  for (let at = 0; at < text.length; at++) {
    const sign = text[at]!
    if (quoted) {
      if (sign !== '"') {
        field += sign
        isLong ||= sign === '\n' || sign === '\r'
      } else if (text[at + 1] === '"') {
        field += '"'
        at++
      } else {
        quoted = false
        // If a closing quote is missing, the cell only ends at the next quote further down, which was meant to open
        // another cell. That quote is followed by text instead of a delimiter, which reveals the mistake.
        const next = /[^ ]|$/.exec(text.slice(at + 1, at + 9))![0]
        if (isLong && next && ![ends, '\n', '\r'].includes(next)) openRow ??= number
      }
    } else if (sign === '"' && !field) {
      quoted = true
      isLong = false
    } else if (sign === ends) {
      row.push(field)
      field = ''
    } else if (sign === '\n' || sign === '\r') {
      if (sign === '\r' && text[at + 1] === '\n') at++
      endRow()
    } else field += sign
  }
  if (quoted) openRow ??= number
  if (field || row.length) endRow()
  return { rows, openRow }
}

export interface CsvPost {
  values: Partial<Record<TextRole, string>>
  caption: string
  hashtags: string[]
  altText: string
  product: string
  brand: string
}

export interface ParsedCsvPosts {
  posts: CsvPost[]
  columns: CsvColumn[]
  /** Names of columns that are ignored. */
  others: string[]
}

/**
 * Returns the index of a column by its name in the header, or -1. The header may also contain the column's label from
 * the application, in English or translated.
 */
function indexOfColumn(column: CsvColumn, headerNames: readonly string[]): number {
  const at = headerNames.indexOf(column)
  const label = COLUMN_LABEL[column]
  const shown = [normalizeForSearch(label), normalizeForSearch(t(label))]
  return at >= 0 ? at : headerNames.findIndex((name) => shown.includes(normalizeForSearch(name)))
}

/** Reads posts from CSV text. An error is a translated sentence for the user who chose the file. */
export function readCsvPosts(csv: string): { error: string } | ParsedCsvPosts {
  // Some spreadsheets specify the delimiter in the first line, for example as "sep=;".
  const [said = '', sign] = /^\uFEFF?sep=(.)(?:\r\n|[\r\n])/i.exec(csv) ?? []
  const { rows: all, openRow } = splitCsvRows(csv.slice(said.length), sign)
  if (openRow !== null) return { error: t('A quote in row {n} never closes', { n: openRow }) }
  // Spreadsheets also save rows whose cells were cleared. Skip them.
  const [header, ...rows] = all.filter((row) => row.some((cell) => cell.trim()))
  if (!header) return { error: t('The file is empty') }
  const names = header.map((cell) => cell.trim().toLowerCase())
  const places = new Map(CSV_COLUMNS.map((column) => [column, indexOfColumn(column, names)]))
  const columns = CSV_COLUMNS.filter((column) => places.get(column)! >= 0)
  if (!columns.length)
    return { error: t('No known column in the first row ({columns})', { columns: CSV_COLUMNS.join(', ') }) }
  if (rows.length > MAX_CSV_ROWS)
    return { error: t('At most {max} rows (this file has {n})', { max: MAX_CSV_ROWS, n: rows.length }) }
  const posts = rows.map((row): CsvPost => {
    const cell = (column: CsvColumn) => row[places.get(column)!]?.trim() ?? ''
    const roles = TEXT_ROLES.filter((role) => columns.includes(role))
    return {
      values: Object.fromEntries(roles.map((role) => [role, cell(role)])),
      caption: cell('caption'),
      hashtags: normalizeHashtags(cell('hashtags').split(/[\s,]+/)),
      altText: cell('alt'),
      product: cell('product'),
      brand: cell('brand'),
    }
  })
  const read = new Set(columns.map((column) => places.get(column)))
  const others = header.map((cell) => cell.trim()).filter((name, at) => name && !read.has(at))
  return { posts, columns, others }
}

const findByName = <Item extends { name: string }>(list: readonly Item[], name: string): Item | null =>
  list.find((each) => normalizeForSearch(each.name) === normalizeForSearch(name)) ?? null

export interface CsvMatch {
  brand: Brand | null
  product: Product | null
  /** Whether the row names a brand that doesn't exist. */
  unknownBrand: boolean
  /** Whether the row names a product that the brand doesn't have. */
  unknownProduct: boolean
}

/**
 * Returns the brand and the product that a row names. If the row doesn't name an existing brand, the one with
 * `fallbackBrandId` is used.
 */
export function findBrandAndProduct(
  { brand: brandName, product: productName }: Pick<CsvPost, 'brand' | 'product'>,
  brands: readonly Brand[],
  fallbackBrandId: string | null,
): CsvMatch {
  const own = brandName ? findByName(brands, brandName) : null
  const brand = own ?? brands.find(({ id }) => id === fallbackBrandId) ?? null
  const product = brand && productName ? findByName(brand.products, productName) : null
  return {
    brand,
    product,
    unknownBrand: Boolean(brandName) && !own,
    unknownProduct: Boolean(productName) && !product,
  }
}

/**
 * Splits text that was copied from several cells of a spreadsheet into rows of cells. Returns null for any other text.
 */
export function parsePastedCells(text: string): string[][] | null {
  const rows = parseCsv(text.replace(/(?:\r\n|[\r\n])$/, ''), '\t')
  // Text with line breaks but without tabs is a single value, unless it looks like a column of cells.
  return text.includes('\t') || (rows.length > 1 && looksLikeCopiedColumn(text)) ? rows : null
}

/**
 * Returns the text of a single copied spreadsheet cell that contains line breaks. Spreadsheets put such a cell in
 * quotes and double the quotes in it. Returns null for any other text.
 * An ordinary quotation has the same plain text. `html`, which is the clipboard's HTML, shows whether the text comes
 * from a spreadsheet.
 */
export function unquotePastedCell(text: string, html: string): string | null {
  if (!/<table[\s>]|\sdata-sheets-/i.test(html)) return null
  const copied = text.replace(/(?:\r\n|[\r\n])$/, '')
  const cell = parseCsv(copied, '\t')[0]?.[0] ?? ''
  return /[\r\n]/.test(cell) && copied === `"${cell.replaceAll('"', '""')}"` ? cell : null
}

/**
 * Whether a text ends with a line break. Spreadsheets put one after every cell of a copied column, including the last.
 * Ordinary text rarely ends with one.
 */
const looksLikeCopiedColumn = (text: string) => /(?:\r\n|\n)$/.test(text)
