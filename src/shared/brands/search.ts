import { normalizeForSearch } from '../store/browse.ts'
import { compareNames } from '../text-rules.ts'
import type { Brand, Product } from './records.ts'

/** Returns how well a name matches a query, from 0 for no match to 4 for an equal name. */
export function scoreNameMatch(name: string, query: string): number {
  const [said, wanted] = [normalizeForSearch(name), normalizeForSearch(query)]
  if (!wanted) return 0
  if (said === wanted) return 4
  if (said.startsWith(wanted)) return 3
  if (said.split(' ').some((word) => word.startsWith(wanted))) return 2.5
  if (said.includes(wanted)) return 2
  const words = wanted.split(' ')
  return words.length > 1 && words.every((word) => said.includes(word)) ? 1 : 0
}

export const compareByName = (a: { name: string }, b: { name: string }): number =>
  compareNames(normalizeForSearch(a.name), normalizeForSearch(b.name))

/** Returns the items with a score above 0, the highest first. `compareTies` sorts items with the same score. */
export function rankMatches<Item>(
  items: readonly Item[],
  score: (item: Item) => number,
  compareTies: (a: Item, b: Item) => number = () => 0,
): Item[] {
  return items
    .map((item) => ({ item, score: score(item) }))
    .filter((each) => each.score > 0)
    .sort((a, b) => b.score - a.score || compareTies(a.item, b.item))
    .map(({ item }) => item)
}

const scoreProductMatch = ({ name, series }: Product, query: string) =>
  Math.max(scoreNameMatch(name, query), series ? scoreNameMatch(series, query) : 0)

export const searchBrands = (brands: readonly Brand[], query: string): Brand[] =>
  normalizeForSearch(query).trim()
    ? rankMatches(brands, ({ name, products }) =>
        Math.max(
          scoreNameMatch(name, query),
          ...products.map((product) => scoreProductMatch(product, query)),
        ),
      )
    : [...brands]

/**
 * Returns a normalised name of a product's series, so that different spellings count as the same series. Returns null
 * if the product belongs to no series.
 */
export const seriesKey = ({ series }: Pick<Product, 'series'>): string | null =>
  normalizeForSearch(series ?? '')
    .trim()
    .replace(/\s+/g, ' ') || null

export interface SeriesCount {
  key: string
  name: string
  count: number
}

export function countProductsBySeries(products: readonly Product[]): { series: SeriesCount[]; none: number } {
  const series = new Map<string, SeriesCount>()
  let none = 0
  for (const product of products) {
    const key = seriesKey(product)
    if (!key) none++
    else {
      const known = series.get(key) ?? { key, name: product.series!.trim(), count: 0 }
      series.set(key, { ...known, count: known.count + 1 })
    }
  }
  return { series: [...series.values()].sort((a, b) => compareNames(a.key, b.key)), none }
}

export interface ProductFilter {
  query: string
  /** Only products of this series, or "none" for those without a series. Null for all products. */
  series: 'none' | SeriesCount | null
  labelsUnconfirmed: boolean
  noPhoto: boolean
  sort: 'name' | 'series'
}
export const NO_FILTER: ProductFilter = {
  query: '',
  series: null,
  labelsUnconfirmed: false,
  noPhoto: false,
  sort: 'name',
}

export const hasProductPhoto = ({ images }: Pick<Product, 'images'>): boolean =>
  images.some(({ role }) => role === 'packshot')

export function filterAndSortProducts(products: readonly Product[], filter: ProductFilter): Product[] {
  const { query, series, labelsUnconfirmed, noPhoto, sort } = filter
  const left = products.filter((product) => {
    if (series === 'none' && seriesKey(product)) return false
    if (series && series !== 'none' && seriesKey(product) !== series.key) return false
    return !(labelsUnconfirmed && product.labelsConfirmed) && !(noPhoto && hasProductPhoto(product))
  })
  if (normalizeForSearch(query).trim())
    return rankMatches(left, (product) => scoreProductMatch(product, query), compareByName)
  left.sort(compareByName)
  if (sort === 'name') return left
  const key = (product: Product) => seriesKey(product)
  return left.sort((a, b) => {
    const [one, other] = [key(a), key(b)]
    return one && other ? compareNames(one, other) : Number(!one) - Number(!other)
  })
}
