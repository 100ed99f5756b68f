import { searchKey } from '../../../shared/store/browse.ts'
import { compareNames } from '../../../shared/text-rules.ts'
import type { ComponentAsset } from './component-index.ts'

/** Those whose name or description has every word, names first. */
export function searchAssets<Asset extends ComponentAsset>(assets: readonly Asset[], query: string): Asset[] {
  const parts = searchKey(query).split(/\s+/).filter(Boolean)
  const found: { asset: Asset; rank: number }[] = []
  for (const asset of assets) {
    const name = searchKey(asset.name)
    const rank = name.startsWith(parts[0] ?? '')
      ? 0
      : parts.every((part) => name.includes(part))
        ? 1
        : parts.every((part) => name.includes(part) || searchKey(asset.description ?? '').includes(part))
          ? 2
          : 3
    if (rank < 3 && (rank > 0 || parts.every((part) => name.includes(part)))) found.push({ asset, rank })
  }
  return found
    .sort((a, b) => a.rank - b.rank || compareNames(a.asset.name, b.asset.name))
    .map(({ asset }) => asset)
}

/** The last part of a path: "Buttons/Primary" shows as "Primary". */
export const displayLabel = (name: string): string => name.split('/').at(-1)?.trim() || name
