import type { Brand, BrandColor, Product, ProductLabel } from '../../shared/brands/records.ts'
import { hexToRgba } from '../../shared/design/color.ts'
import { isObject } from '../../shared/json.ts'

/**
 * Reads the values that an agent suggests for a form. Invalid values are left out. So are lists without any valid item,
 * because an empty list would delete the stored items.
 */

export type SuggestedBrand = Partial<Pick<Brand, 'name' | 'tone' | 'description' | 'colors' | 'fonts'>>
export type SuggestedProduct = Partial<
  Pick<Product, 'name' | 'series' | 'shape' | 'notes'> & { labels: Omit<ProductLabel, 'id'>[] }
>

const BRAND_TEXTS = ['name', 'tone', 'description'] as const
const PRODUCT_TEXTS = ['name', 'series', 'shape', 'notes'] as const

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

const parseTexts = <Name extends string>(given: Record<string, unknown>, names: readonly Name[]) =>
  Object.fromEntries(names.flatMap((name) => (isText(given[name]) ? [[name, given[name]]] : [])))

/**
 * Parses a list that an agent has written. It may also be a single item instead of a list, or contain plain texts
 * instead of objects.
 */
function parseList<Item>(input: unknown, parseItem: (value: unknown) => Item | null): Item[] | null {
  const values = Array.isArray(input) ? input : [input]
  const items = values.flatMap((value) => parseItem(value) ?? [])
  return items.length > 0 ? items : null
}

function parseBrandColor(value: unknown): BrandColor | null {
  const { name, hex } = isObject(value) ? value : { name: '', hex: value }
  const digits = isText(hex) && hexToRgba(hex) && hex.trim().replace(/^#/, '')
  return digits ? { name: isText(name) ? name : '', hex: `#${digits}` } : null
}

function parseLabel(value: unknown): Omit<ProductLabel, 'id'> | null {
  const { text, tier } = isObject(value) ? value : { text: value, tier: 'sharp' }
  return isText(text) ? { text, tier: tier === 'soft' ? 'soft' : 'sharp' } : null
}

export function parseSuggestedBrand(input: unknown): SuggestedBrand {
  if (!isObject(input)) return {}
  const colors = parseList(input.colors, parseBrandColor)
  const fonts = parseList(input.fonts, (font) => (isText(font) ? font.trim() : null))
  return { ...parseTexts(input, BRAND_TEXTS), ...(colors && { colors }), ...(fonts && { fonts }) }
}

export function parseSuggestedProduct(input: unknown): SuggestedProduct {
  if (!isObject(input)) return {}
  const labels = parseList(input.labels, parseLabel)
  return { ...parseTexts(input, PRODUCT_TEXTS), ...(labels && { labels }) }
}
