import { compareNames } from '../../../../shared/text-rules.ts'
import type { ComponentAsset } from '../../components/component-index.ts'
import { assetLabel, assetPath } from '../../components/labels.ts'

/** Components to pick from, page by page and folder by folder. */

export interface Level {
  /** Null for the list of pages. */
  page: string | null
  path: readonly string[]
}
export const TOP: Level = { page: null, path: [] }

export interface Folder {
  name: string
  level: Level
}

/** `pages`: ids and names in their order. */
export function levelContents<Asset extends ComponentAsset>(
  assets: readonly Asset[],
  { page, path }: Level,
  pages: readonly { guid: string; name: string }[],
): { items: Asset[]; folders: Folder[] } {
  if (page === null) {
    const used = new Set(assets.map((asset) => asset.page))
    const folders = pages.flatMap(({ guid, name }) =>
      used.has(guid) ? [{ name, level: { page: guid, path: [] } }] : [],
    )
    return { items: [], folders }
  }
  const items: Asset[] = []
  const names = new Set<string>()
  for (const asset of assets) {
    const own = assetPath(asset)
    if (asset.page !== page || path.some((name, i) => own[i] !== name)) continue
    const next = own[path.length]
    if (next === undefined) items.push(asset)
    else names.add(next)
  }
  return {
    items: items.sort((a, b) => compareNames(assetLabel(a.name), assetLabel(b.name))),
    folders: [...names].sort(compareNames).map((name) => ({ name, level: { page, path: [...path, name] } })),
  }
}

/** The pages that components name, for those of a library: its file isn't open here. */
export const pagesOf = (assets: readonly ComponentAsset[]): { guid: string; name: string }[] =>
  [...new Map(assets.map(({ page, pageName }) => [page, pageName]))].map(([guid, name]) => ({ guid, name }))

/** Where a list opens: beside the current component, and past a list of pages that names one only. */
export function firstLevel(assets: readonly ComponentAsset[], current: ComponentAsset | undefined): Level {
  if (current) return { page: current.page, path: assetPath(current) }
  const [page = null, more] = new Set(assets.map((asset) => asset.page))
  return more === undefined ? { page, path: [] } : TOP
}

export const levelAbove = ({ page, path }: Level): Level =>
  path.length > 0 ? { page, path: path.slice(0, -1) } : TOP
