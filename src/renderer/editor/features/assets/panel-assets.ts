import { groupAssetsByPageAndFrame } from '../../../../shared/components/asset-lists.ts'
import type { LibraryAsset, LibraryVersion } from '../../../../shared/store/index.ts'
import type { ComponentAsset } from '../../components/index.ts'

/** A component that the assets panel offers. `library` and `remote` are set if it belongs to a library. */
export interface PanelAsset extends ComponentAsset {
  library?: string
  remote?: LibraryAsset
}

/** Returns a library's own components and component sets. Variants are left out, because they belong to their set. */
export function listLibraryComponents(
  { assets }: LibraryVersion,
  libraryKey: string,
  libraryName: string,
): PanelAsset[] {
  return assets.flatMap((asset): PanelAsset[] => {
    const { key, kind, description, dependencyOnly, componentSetKey, containingFrame } = asset
    if (dependencyOnly || componentSetKey || (kind !== 'COMPONENT' && kind !== 'COMPONENT_SET')) return []
    const { pageName = libraryName, frameName = null } = containingFrame ?? {}
    const page = `${libraryKey}/${pageName}`
    return [
      {
        id: `${libraryKey}/${key}`,
        name: asset.name,
        kind: kind === 'COMPONENT_SET' ? 'set' : 'component',
        target: key,
        page,
        pageName,
        frame: frameName === null ? null : `${page}/${frameName}`,
        frameName,
        ...(description && { description }),
        key,
        library: libraryKey,
        remote: asset,
      },
    ]
  })
}

export interface AssetSource {
  /** The key of the library, or an empty text for the file itself. */
  library: string
  name: string
  assets: readonly PanelAsset[]
}

/** Components under a common heading, usually the name of their page or frame. */
export interface AssetGroup {
  id: string
  title: string
  /** The name of the page, as an additional heading. Only for the first frame of each page. */
  page?: string
  assets: readonly PanelAsset[]
}

/** Groups the components of a library or the file by page and frame. */
export function groupByPageAndFrame(
  { library, assets }: AssetSource,
  pageOrder: readonly string[],
): AssetGroup[] {
  const order = library ? [...new Set(assets.map(({ page }) => page))] : pageOrder
  return groupAssetsByPageAndFrame(assets, order).flatMap(({ page, pageName, frames }) =>
    frames.map(({ frame, frameName, items }, i) => ({
      id: `${page}#${frame ?? ''}`,
      title: frameName ?? pageName,
      ...(i === 0 && frameName !== null && { page: pageName }),
      assets: items,
    })),
  )
}
