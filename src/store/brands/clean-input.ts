import { type BrandColor, isBrandId, type Product, type ProductLabel } from '../../shared/brands/records.ts'
import { seriesKey } from '../../shared/brands/search.ts'
import { t } from '../../shared/i18n/index.ts'
import { isObject } from '../../shared/json.ts'
import type { BrandFormat } from '../../shared/social/formats.ts'
import { normalizeForSearch } from '../../shared/store/browse.ts'
import { invalidInputError, newId } from '../workspace/rules.ts'

/** Functions that check the input for brands and shorten it to the lengths that records allow. */

export const truncatedText = (value: unknown, maxLength: number): string =>
  typeof value === 'string' ? value.trim().slice(0, maxLength) : ''

const firstObjects = (value: unknown, most: number) =>
  Array.isArray(value) ? value.slice(0, most).map((each) => (isObject(each) ? each : {})) : []

export const cleanColors = (value: unknown): BrandColor[] =>
  firstObjects(value, 32).map((color) => {
    const hex = truncatedText(color.hex, 9)
    if (!/^#(?:[0-9a-f]{3}|[0-9a-f]{6}|[0-9a-f]{8})$/i.test(hex))
      throw invalidInputError(`"${hex}" isn't a colour (use #RRGGBB)`)
    return { name: truncatedText(color.name, 60), hex: hex.toUpperCase() }
  })

export const cleanFonts = (value: unknown): string[] =>
  (Array.isArray(value) ? value : [])
    .map((font) => truncatedText(font, 80))
    .filter(Boolean)
    .slice(0, 16)

export const cleanFormats = (value: unknown): BrandFormat[] =>
  firstObjects(value, 16).map((format) => {
    const [width, height] = [Math.round(Number(format.width)), Math.round(Number(format.height))]
    const isSide = (side: number) => side >= 16 && side <= 8192
    if (!isSide(width) || !isSide(height))
      throw invalidInputError(
        t('Format "{name}" needs a width and a height between 16 and 8192', {
          name: truncatedText(format.name, 40),
        }),
      )
    const folded = normalizeForSearch(truncatedText(format.name, 40)).replace(/[^a-z0-9]+/g, '-')
    return {
      id: truncatedText(format.id, 40) || folded || 'format',
      name: truncatedText(format.name, 60) || `${width} × ${height}`,
      width,
      height,
    }
  })

export function newUnusedId(isTaken: (id: string) => boolean): string {
  let id = newId()
  while (isTaken(id)) id = newId()
  return id
}

export function cleanLabels(value: readonly unknown[]): ProductLabel[] {
  const labels: ProductLabel[] = []
  const isTaken = (id: string) => labels.some((label) => label.id === id)
  for (const { id, text: given, tier } of firstObjects(value, 100)) {
    const text = truncatedText(given, 500)
    if (!text) continue
    if (tier !== 'sharp' && tier !== 'soft')
      throw invalidInputError(`A label text is "sharp" or "soft", not "${String(tier).slice(0, 40)}"`)
    labels.push({ id: isBrandId(id) && !isTaken(id) ? id : newUnusedId(isTaken), text, tier })
  }
  return labels
}

/**
 * Returns the cleaned name of a product series, or null for an empty text. If another product already belongs to the
 * series, uses that product's spelling.
 */
export function unifySeriesName(value: unknown, otherProducts: readonly Product[]): string | null {
  const series = truncatedText(typeof value === 'string' ? value.replace(/\s+/g, ' ') : value, 80)
  if (!series) return null
  const key = seriesKey({ series })
  return otherProducts.find((other) => seriesKey(other) === key)?.series ?? series
}
