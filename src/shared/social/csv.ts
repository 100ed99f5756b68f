import type { Brand, Product } from '../brands/records.ts'
import { t } from '../i18n/index.ts'
import { searchKey } from '../store/browse.ts'
import { cleanHashtags } from './captions.ts'
import { ROLE_LABEL, TEXT_ROLES, type TextRole } from './slots.ts'

/** Posts as rows of a spreadsheet. */

const CSV_COLUMNS = [...TEXT_ROLES, 'caption', 'hashtags', 'alt', 'product', 'brand'] as const
export type CsvColumn = (typeof CSV_COLUMNS)[number]
/** What cells of a table can be pasted into. */
export const CELL_COLUMNS = [...TEXT_ROLES, 'caption', 'hashtags', 'alt'] as const
export type CellColumn = (typeof CELL_COLUMNS)[number]
/** What people see them called. */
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
 * What a spreadsheet's file says. Many still save in their system's own code page: the Turkish one has Western Europe's
 * letters, too, and UTF-8 hardly ever passes for it.
 */
export function csvText(bytes: Uint8Array): string {
  const [first, second] = bytes
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes)
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(bytes)
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    return new TextDecoder('windows-1254').decode(bytes)
  }
}

/** Rows of fields. Quotes hold delimiters and line breaks; a blank line is no row. */
export const parseCsv = (text: string, delimiter?: string): string[][] => readRows(text, delimiter).rows

interface Rows {
  rows: string[][]
  /** The row of a quote that nobody closed, as spreadsheets number them; what follows lies in its cell. */
  openRow: number | null
}

/** What parts the cells, as the first row shows; null where that has a single one: its column may hold any sign. */
function delimiterOf(text: string): string | null {
  const unquoted = text.replace(/(?<![^,;\t\r\n"])"[^"]*"/g, '""')
  const [first = ''] = unquoted.match(/[^\r\n]+/) ?? []
  const count = (sign: string) => first.split(sign).length
  const most = [',', ';', '\t'].reduce((best, sign) => (count(sign) > count(best) ? sign : best))
  return count(most) > 1 ? most : null
}

function readRows(given: string, delimiter?: string): Rows {
  const text = given.replace(/^\uFEFF/, '')
  const ends = delimiter ?? delimiterOf(text)
  const rows: string[][] = []
  let row: string[] = []
  let field = ''
  let quoted = false
  let number = 1
  let openRow: number | null = null
  /** The quoted part holds a line break. */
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
        // rows further down a cell's opening quote looks like a closing one, but text follows it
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

export interface CsvRead {
  posts: CsvPost[]
  columns: CsvColumn[]
  /** Names of columns that aren't read. */
  others: string[]
}

/** Somebody may also have named it as the table of posts does; -1 where it isn't among the names. */
function placeOf(column: CsvColumn, names: readonly string[]): number {
  const at = names.indexOf(column)
  const label = COLUMN_LABEL[column]
  const shown = [searchKey(label), searchKey(t(label))]
  return at >= 0 ? at : names.findIndex((name) => shown.includes(searchKey(name)))
}

/** An error is a sentence for whoever chose the file. */
export function readCsvPosts(given: string): { error: string } | CsvRead {
  // some spreadsheets say first what parts their cells
  const [said = '', sign] = /^\uFEFF?sep=(.)(?:\r\n|[\r\n])/i.exec(given) ?? []
  const { rows: all, openRow } = readRows(given.slice(said.length), sign)
  if (openRow !== null) return { error: t('A quote in row {n} never closes', { n: openRow }) }
  // spreadsheets save rows that were emptied, too
  const [header, ...rows] = all.filter((row) => row.some((cell) => cell.trim()))
  if (!header) return { error: t('The file is empty') }
  const names = header.map((cell) => cell.trim().toLowerCase())
  const places = new Map(CSV_COLUMNS.map((column) => [column, placeOf(column, names)]))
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
      hashtags: cleanHashtags(cell('hashtags').split(/[\s,]+/)),
      altText: cell('alt'),
      product: cell('product'),
      brand: cell('brand'),
    }
  })
  const read = new Set(columns.map((column) => places.get(column)))
  const others = header.map((cell) => cell.trim()).filter((name, at) => name && !read.has(at))
  return { posts, columns, others }
}

const named = <Item extends { name: string }>(list: readonly Item[], name: string): Item | null =>
  list.find((each) => searchKey(each.name) === searchKey(name)) ?? null

export interface CsvMatch {
  brand: Brand | null
  product: Product | null
  /** The row names one that nobody knows. */
  unknownBrand: boolean
  unknownProduct: boolean
}

/** The brand and the product that a row is about; `fallback` for those that name no known brand. */
export function matchRow(
  { brand: brandName, product: productName }: Pick<CsvPost, 'brand' | 'product'>,
  brands: readonly Brand[],
  fallback: string | null,
): CsvMatch {
  const own = brandName ? named(brands, brandName) : null
  const brand = own ?? brands.find(({ id }) => id === fallback) ?? null
  const product = brand && productName ? named(brand.products, productName) : null
  return {
    brand,
    product,
    unknownBrand: Boolean(brandName) && !own,
    unknownProduct: Boolean(productName) && !product,
  }
}

/** What was copied from a spreadsheet: more than one cell, or a cell in quotes. Null for an ordinary text. */
export function pastedGrid(text: string): string[][] | null {
  const rows = parseCsv(text.replace(/(?:\r\n|[\r\n])$/, ''), '\t')
  // a text of several lines is one text, unless a cell ends somewhere
  return text.includes('\t') || (rows.length > 1 && isColumn(text)) ? rows : null
}

/** Spreadsheets end each row of a column that was copied, the last one, too; texts seldom do. */
const isColumn = (text: string) => /(?:\r\n|\n)$/.test(text)
