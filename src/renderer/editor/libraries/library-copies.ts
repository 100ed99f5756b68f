import type { Engine, NodeRecord } from '../../../../engine/index.ts'
import type { AssetKind } from '../../../shared/store/index.ts'

/**
 * The file's copy of a library asset. Variants aren't listed separately, because they belong to their component set.
 */
export interface LibraryAssetCopy {
  id: string
  library: string
  /** The asset's key in the library. */
  key: string
  /** Identifies the version of the asset's content that was copied. */
  version: string
  kind: AssetKind
  name: string
  styleType?: string
  /** For variables, the key of their collection. */
  collectionKey?: string
  /** The number of layers that use the copy. */
  usage: number
}

/** Returns the id that a copied asset has in its library's own file. */
export const sourceIdOf = (copy: Partial<NodeRecord> | null) => copy?.publishID ?? copy?.layerKey

interface Used {
  id: string
  libraryKey: string
  key: string
  version: string
  kind: AssetKind
  name: string
  styleType?: string
  collectionKey?: string
  componentSetId?: string
  usageCount: number
}

export const listLibraryAssetCopies = (engine: Pick<Engine, 'libraryUsage'>): LibraryAssetCopy[] =>
  (engine.libraryUsage() as unknown as Used[]).flatMap(
    ({ libraryKey: library, componentSetId, usageCount: usage, ...copy }) =>
      componentSetId ? [] : [{ ...copy, library, usage }],
  )

/** An asset that belongs to this file. */
export interface OwnAsset {
  id: string
  kind: AssetKind
  name: string
  description: string
  /** The key that identifies the asset when it is published. Empty until one has been assigned. */
  key: string
  styleType?: string
  resolvedType?: string
  collectionId?: string
  /** For variants, the id of their component set. */
  componentSetId?: string
  containingFrame?: { pageId: string; pageName: string; frameId?: string; frameName?: string }
  hiddenFromPublishing: boolean
  /** Identifies the content that was last published. Empty if the asset isn't published. */
  publishedVersion: string
  softDeleted: boolean
  /** Identifies the asset's current content. Unset if only a list was requested with `listOnly`. */
  versionHash?: string
}

export const listOwnAssets = (
  engine: Pick<Engine, 'localAssets'>,
  options: { listOnly?: boolean; hashMains?: boolean; within?: readonly string[] } = { listOnly: true },
): OwnAsset[] => engine.localAssets(options) as unknown as OwnAsset[]

export const isComponentKind = (kind: string) => kind === 'COMPONENT' || kind === 'COMPONENT_SET'

export interface PlacedInstance {
  id: string
  /** The id of the main component. */
  main: string
  page: string
}

/** Returns the instances on some pages. Instances inside other instances are only included with `nested`. */
export function listInstances(
  engine: Pick<Engine, 'readNodes'>,
  pageIds: readonly string[],
  { nested = false } = {},
): PlacedInstance[] {
  const fields = ['symbolData', 'overriddenSymbolID']
  return pageIds.flatMap((page) =>
    engine
      .readNodes([page], { subtree: true, fields })
      .flatMap(({ guid, type, symbolData, overriddenSymbolID }): PlacedInstance[] => {
        const main = overriddenSymbolID ?? symbolData?.symbolID
        if (type !== 'INSTANCE' || !main || (!nested && guid.startsWith('I'))) return []
        return [{ id: guid, main, page }]
      }),
  )
}
