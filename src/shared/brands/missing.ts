import type { Brand, Product } from './records.ts'
import { countProductsBySeries, hasProductPhoto } from './search.ts'

export type MissingField =
  'brand' | 'logo' | 'colors' | 'product' | 'packshot' | 'shape' | 'labels' | 'labels-confirmed'

/** Something that is missing before posts can be created for a brand. `message` is shown to users and agents. */
export interface MissingItem {
  brandId: string | null
  productId: string | null
  field: MissingField
  message: string
}

const CHECKS: readonly [MissingField, (product: Product) => boolean, string][] = [
  ['packshot', (product) => !hasProductPhoto(product), ' has no product photo'],
  ['shape', ({ shape }) => !shape.trim(), ' has no shape described'],
  ['labels', ({ labels }) => !labels.length, ' has no label texts'],
  [
    'labels-confirmed',
    ({ labels, labelsConfirmed }) => labels.length > 0 && !labelsConfirmed,
    "'s label texts aren't confirmed",
  ],
]

export function findMissingItems(brand: Brand | null, products: readonly Product[]): MissingItem[] {
  if (!brand)
    return [{ brandId: null, productId: null, field: 'brand', message: "The brand isn't in the library" }]
  const of = (field: MissingField, message: string, productId: string | null = null): MissingItem => ({
    brandId: brand.id,
    productId,
    field,
    message,
  })
  const own = products.filter(({ brandId }) => brandId === brand.id)
  return [
    ...(brand.logos.some(({ role }) => role === 'logo') ? [] : [of('logo', `${brand.name} has no logo`)]),
    ...(brand.colors.length ? [] : [of('colors', `${brand.name} has no colours`)]),
    ...(own.length ? [] : [of('product', 'No product is named')]),
    ...CHECKS.flatMap(([field, lacks, words]) =>
      own.filter(lacks).map(({ id, name }) => of(field, name + words, id)),
    ),
  ]
}

export const PREPARATION_STEPS: readonly { field: MissingField; label: string }[] = [
  { field: 'brand', label: 'Brand in the library' },
  { field: 'logo', label: 'Brand logo' },
  { field: 'colors', label: 'Brand colours' },
  { field: 'product', label: 'Product in the library' },
  { field: 'packshot', label: 'Product photo' },
  { field: 'shape', label: 'Shape described' },
  { field: 'labels', label: 'Label texts' },
  { field: 'labels-confirmed', label: 'Label texts confirmed' },
]

export function productReadiness(brand: Brand, product: Product) {
  const missing = findMissingItems(brand, [product])
  const lacks = new Set(missing.map(({ field }) => field))
  const steps = PREPARATION_STEPS.map((step) => ({
    ...step,
    done: !lacks.has(step.field) && (step.field !== 'labels-confirmed' || product.labelsConfirmed),
  }))
  return { missing, steps }
}

export const brandStats = ({ products, logos }: Brand) => ({
  products: products.length,
  series: countProductsBySeries(products).series.length,
  logos: logos.filter(({ role }) => role === 'logo').length,
  withPhoto: products.filter(hasProductPhoto).length,
  labelsConfirmed: products.filter(({ labelsConfirmed }) => labelsConfirmed).length,
})

/** Lists the missing parts of a brand, such as its logo or fonts, as short texts for the brand's card. */
export function listBrandGaps({ logos, colors, fonts, products }: Brand): string[] {
  const gaps: [boolean, string][] = [
    [!logos.some(({ role }) => role === 'logo'), 'No logo yet'],
    [!colors.length, 'No colours yet'],
    [!fonts.length, 'No font yet'],
    [!products.length, 'No products yet'],
  ]
  return gaps.filter(([lacks]) => lacks).map(([, label]) => label)
}

const PRODUCT_GAP: Partial<Record<MissingField, string>> = {
  packshot: 'No photo',
  shape: 'No shape',
  labels: 'No label texts',
  'labels-confirmed': 'Labels not confirmed',
}
export const listProductGaps = (product: Product): string[] =>
  CHECKS.filter(([, lacks]) => lacks(product)).map(([field]) => PRODUCT_GAP[field]!)
