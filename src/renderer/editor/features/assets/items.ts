import { groupAssets } from '../../../../shared/components/lists.ts'
import type { LibraryAsset, LibraryVersion } from '../../../../shared/store/index.ts'
import type { ComponentAsset } from '../../components/index.ts'

/** What the panel offers: a component of the file, or of a library. */
export interface PanelAsset extends ComponentAsset {
  library?: string
  remote?: LibraryAsset
}

/** A library's own components and sets; variants go with their set. */
export function remoteItems({ assets }: LibraryVersion, library: string, name: string): PanelAsset[] {
  return assets.flatMap((asset): PanelAsset[] => {
    const { key, kind, description, dependencyOnly, componentSetKey, containingFrame } = asset
    if (dependencyOnly || componentSetKey || (kind !== 'COMPONENT' && kind !== 'COMPONENT_SET')) return []
    const { pageName = name, frameName = null } = containingFrame ?? {}
    const page = `${library}/${pageName}`
    return [
      {
        id: `${library}/${key}`,
        name: asset.name,
        kind: kind === 'COMPONENT_SET' ? 'set' : 'component',
        target: key,
        page,
        pageName,
        frame: frameName === null ? null : `${page}/${frameName}`,
        frameName,
        ...(description && { description }),
        key,
        library,
        remote: asset,
      },
    ]
  })
}

export interface Source {
  /** Empty for the file itself. */
  library: string
  name: string
  assets: readonly PanelAsset[]
}

/** Assets under one heading, such as a page's or a frame's. */
export interface Group {
  id: string
  title: string
  /** Above it: the page that the group's frame lies on. */
  page?: string
  assets: readonly PanelAsset[]
}

/** A library's assets by page and frame, as its file has them. */
export function groupsOf({ library, assets }: Source, pages: readonly string[]): Group[] {
  const order = library ? [...new Set(assets.map(({ page }) => page))] : pages
  return groupAssets(assets, order).flatMap(({ page, pageName, frames }) =>
    frames.map(({ frame, frameName, items }, i) => ({
      id: `${page}#${frame ?? ''}`,
      title: frameName ?? pageName,
      ...(i === 0 && frameName !== null && { page: pageName }),
      assets: items,
    })),
  )
}
