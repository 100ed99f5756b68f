import { compareNames } from '../../../../shared/text-rules.ts'
import type { ComponentAsset } from '../../components/component-index.ts'
import { assetFolders, nameWithoutFolders } from '../../components/labels.ts'

/** A level of the component picker: the list of pages, or a folder of one page. */
export interface PickerLevel {
  /** Id of the page, or null for the list of pages. */
  page: string | null
  path: readonly string[]
}
export const PAGE_LIST: PickerLevel = { page: null, path: [] }

export interface Folder {
  name: string
  level: PickerLevel
}

/**
 * Returns the components and subfolders at one level of the picker. `pages` lists the pages in the order to show them.
 */
export function contentsOfLevel<Asset extends ComponentAsset>(
  assets: readonly Asset[],
  { page, path }: PickerLevel,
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
    const own = assetFolders(asset)
    if (asset.page !== page || path.some((name, i) => own[i] !== name)) continue
    const next = own[path.length]
    if (next === undefined) items.push(asset)
    else names.add(next)
  }
  return {
    items: items.sort((a, b) => compareNames(nameWithoutFolders(a.name), nameWithoutFolders(b.name))),
    folders: [...names].sort(compareNames).map((name) => ({ name, level: { page, path: [...path, name] } })),
  }
}

/**
 * Returns the pages that contain the given components. This is used for libraries, because their files aren't open
 * here.
 */
export const pagesOf = (assets: readonly ComponentAsset[]): { guid: string; name: string }[] =>
  [...new Map(assets.map(({ page, pageName }) => [page, pageName]))].map(([guid, name]) => ({ guid, name }))

/**
 * Returns the level at which the picker opens. This is the folder of the current component, if there is one. Otherwise
 * it is the list of pages, or the page itself if there is only one.
 */
export function initialLevel(
  assets: readonly ComponentAsset[],
  current: ComponentAsset | undefined,
): PickerLevel {
  if (current) return { page: current.page, path: assetFolders(current) }
  const [page = null, more] = new Set(assets.map((asset) => asset.page))
  return more === undefined ? { page, path: [] } : PAGE_LIST
}

export const parentLevel = ({ page, path }: PickerLevel): PickerLevel =>
  path.length > 0 ? { page, path: path.slice(0, -1) } : PAGE_LIST
