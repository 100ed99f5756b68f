import type { Brand, BrandColor, Product, ProductLabel } from '../../shared/brands/records.ts'
import { normalizeHex } from '../../shared/design/color.ts'
import { findChangedFields, mergeListChanges } from '../../shared/form-changes.ts'
import type { BrandFormat } from '../../shared/social/formats.ts'
import type { BrandInput, ProductInput } from '../../shared/store/brands.ts'

/**
 * Determines what a brand or product form has to save. Only the fields that the user has changed are saved, because
 * agents and other windows may have changed the rest.
 */

export interface BrandFields {
  name: string
  tone: string
  description: string
  colors: BrandColor[]
  fonts: string[]
  formats: BrandFormat[]
}
export interface ProductFields {
  name: string
  series: string | null
  shape: string
  notes: string
  /** The texts on the product's label. A text that was just added has no id yet. */
  labels: (Omit<ProductLabel, 'id'> & { id?: string })[]
  labelsConfirmed: boolean
}

/**
 * Returns the opacity digits of a hex colour, which are the last two of eight. Returns an empty string if the colour
 * has only six digits.
 */
export const alphaDigitsOf = (hex: string): string =>
  /^#?[0-9a-f]{6}([0-9a-f]{2})$/i.exec(hex.trim())?.[1] ?? ''

export const normaliseColors = (colors: readonly BrandColor[]): BrandColor[] =>
  colors
    .filter(({ hex }) => hex.trim().length > 1)
    .map(({ name, hex: typed }) => {
      const hex = normalizeHex(typed)
      return { name: name.trim(), hex: hex ? (hex + alphaDigitsOf(typed)).toUpperCase() : typed.trim() }
    })

export const brandFieldsOf = (brand: Brand | null): BrandFields => ({
  name: brand?.name ?? '',
  tone: brand?.tone ?? '',
  description: brand?.description ?? '',
  colors: normaliseColors(brand?.colors ?? []),
  fonts: brand?.fonts ?? [],
  formats: brand?.formats ?? [],
})

export const productFieldsOf = (product: Product | null): ProductFields => ({
  name: product?.name ?? '',
  series: product?.series ?? null,
  shape: product?.shape ?? '',
  notes: product?.notes ?? '',
  labels: product?.labels ?? [],
  labelsConfirmed: product?.labelsConfirmed ?? false,
})

/**
 * Returns the changes to save for a brand. `stored` is the brand as it is now; `initialFields` contains the form's
 * values when it was opened or last saved.
 */
export function createBrandInput(
  stored: Brand | null,
  initialFields: BrandFields,
  formFields: BrandFields,
): BrandInput {
  const now = brandFieldsOf(stored)
  const { colors, fonts, formats, ...texts } = findChangedFields(initialFields, formFields)
  return {
    name: stored?.name ?? formFields.name,
    ...texts,
    ...(colors && { colors: mergeListChanges(now.colors, initialFields.colors, colors) }),
    ...(fonts && { fonts: mergeListChanges(now.fonts, initialFields.fonts, fonts) }),
    ...(formats && {
      formats: mergeListChanges(now.formats, initialFields.formats, formats, ({ id }) => id),
    }),
  }
}

export function createProductInput(
  stored: Product | null,
  initialFields: ProductFields,
  formFields: ProductFields,
): Omit<ProductInput, 'brandId'> {
  const { labels, labelsConfirmed, ...texts } = findChangedFields(initialFields, formFields)
  const input = { name: stored?.name ?? formFields.name, ...texts }
  if (!labels && labelsConfirmed === undefined) return input
  const next = mergeListChanges(
    productFieldsOf(stored).labels,
    initialFields.labels,
    formFields.labels,
    ({ id }) => id,
  )
  // others may have added label texts in the meantime. The user hasn't seen those, so don't mark the texts as confirmed
  const isSeen = JSON.stringify(next) === JSON.stringify(formFields.labels)
  return { ...input, labels: next, ...(isSeen && { labelsConfirmed: formFields.labelsConfirmed }) }
}
