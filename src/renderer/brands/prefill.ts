/*
 * Turns an unknown value into partial start values for a brand or product form. Anything that
 * isn't an object gives an empty result, and a field without a usable value is mostly absent, so a
 * caller can spread the result over its own. Brand values pass through the shared `brandIn`, while
 * product values are picked here by type.
 */
import { type Brand, brandIn, type Product, type ProductLabel } from '../../shared/brands/records.ts'
import { isObject } from '../../shared/json.ts'

/** What somebody else proposes for a form; whatever isn't of its kind is left out. */

export type BrandStart = Partial<Pick<Brand, 'name' | 'tone' | 'description' | 'colors' | 'fonts'>>
export type ProductStart = Partial<
  Pick<Product, 'name' | 'series' | 'shape' | 'notes'> & { labels: Omit<ProductLabel, 'id'>[] }
>

const BRAND_FIELDS = ['name', 'tone', 'description', 'colors', 'fonts'] as const
const PRODUCT_TEXTS = ['name', 'series', 'shape', 'notes'] as const

export function brandStart(given: unknown): BrandStart {
  if (!isObject(given)) return {}
  const { name } = given
  // A missing or empty name becomes '?' for this call only; the filter below tests `given`, so the
  // '?' isn't returned.
  const clean = brandIn(
    { ...given, name: typeof name === 'string' && name ? name : '?', products: [], logos: [] },
    '',
  )
  return Object.fromEntries(
    BRAND_FIELDS.flatMap((field) => (clean && given[field] ? [[field, clean[field]]] : [])),
  )
}

export function productStart(given: unknown): ProductStart {
  if (!isObject(given)) return {}
  const texts = PRODUCT_TEXTS.flatMap((field) =>
    typeof given[field] === 'string' ? [[field, given[field]]] : [],
  )
  // No array means no `labels` key, but an empty array stays as an empty list.
  const labels = Array.isArray(given.labels)
    ? given.labels.flatMap((label: unknown) =>
        isObject(label) && typeof label.text === 'string'
          ? [{ text: label.text, tier: label.tier === 'soft' ? 'soft' : 'sharp' }]
          : [],
      )
    : null
  return { ...Object.fromEntries(texts), ...(labels && { labels }) }
}
