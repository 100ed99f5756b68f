import { normalizeForSearch } from '../../../shared/store/browse.ts'
import { compareNames } from '../../../shared/text-rules.ts'
import type { ComponentAsset } from './component-index.ts'

/**
 * Returns the assets whose name or description contains every word of the query. Assets whose name alone contains all
 * words come first.
 */
export function searchAssets<Asset extends ComponentAsset>(assets: readonly Asset[], query: string): Asset[] {
  const words = normalizeForSearch(query).split(/\s+/).filter(Boolean)
  const found: { asset: Asset; rank: number }[] = []
  for (const asset of assets) {
    const name = normalizeForSearch(asset.name)
    const missing = words.filter((word) => !name.includes(word))
    if (missing.length) {
      const description = normalizeForSearch(asset.description ?? '')
      if (missing.every((word) => description.includes(word))) found.push({ asset, rank: 2 })
    } else found.push({ asset, rank: name.startsWith(words[0] ?? '') ? 0 : 1 })
  }
  return found
    .sort((a, b) => a.rank - b.rank || compareNames(a.asset.name, b.asset.name))
    .map(({ asset }) => asset)
}

/** Returns the last part of a name with folders: "Buttons/Primary" becomes "Primary". */
export const lastNamePart = (name: string): string => name.split('/').at(-1)?.trim() || name
