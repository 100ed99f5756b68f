import type { Engine, NodeRecord } from '../../../../engine/index.ts'
import type { AssetKind } from '../../../shared/store/index.ts'

/** A library's asset as the file holds it. The variants in a set go with their set. */
export interface LibraryCopy {
  id: string
  library: string
  /** The asset's key in the library. */
  key: string
  /** The state of its content that the copy has. */
  version: string
  kind: AssetKind
  name: string
  styleType?: string
  /** Of a variable: the key of its collection. */
  collectionKey?: string
  /** How many layers show or use it. */
  usage: number
}

/** What a copy is called in its library's own file. */
export const idInLibrary = (copy: Partial<NodeRecord> | null) => copy?.publishID ?? copy?.layerKey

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

export const copiesIn = (engine: Pick<Engine, 'libraryUsage'>): LibraryCopy[] =>
  (engine.libraryUsage() as unknown as Used[]).flatMap(
    ({ libraryKey: library, componentSetId, usageCount: usage, ...copy }) =>
      componentSetId ? [] : [{ ...copy, library, usage }],
  )

/** One of the file's own assets. */
export interface OwnAsset {
  id: string
  kind: AssetKind
  name: string
  description: string
  /** Empty until it has one. */
  key: string
  styleType?: string
  resolvedType?: string
  collectionId?: string
  /** Of a variant. */
  componentSetId?: string
  containingFrame?: { pageId: string; pageName: string; frameId?: string; frameName?: string }
  hiddenFromPublishing: boolean
  /** Empty when it isn't published. */
  publishedVersion: string
  softDeleted: boolean
  /** Of its present content, where that was asked for. */
  versionHash?: string
}

export const ownAssets = (
  engine: Pick<Engine, 'localAssets'>,
  options: { listOnly?: boolean; hashMains?: boolean; within?: readonly string[] } = { listOnly: true },
): OwnAsset[] => engine.localAssets(options) as unknown as OwnAsset[]

export const isMainKind = (kind: string) => kind === 'COMPONENT' || kind === 'COMPONENT_SET'

export interface PlacedInstance {
  id: string
  /** The component it shows. */
  main: string
  page: string
}

/** The instances on some pages; those inside other instances only with `nested`. */
export function instancesOn(
  engine: Pick<Engine, 'readNodes'>,
  pages: readonly string[],
  { nested = false } = {},
): PlacedInstance[] {
  const fields = ['symbolData', 'overriddenSymbolID']
  return pages.flatMap((page) =>
    engine
      .readNodes([page], { subtree: true, fields })
      .flatMap(({ guid, type, symbolData, overriddenSymbolID }): PlacedInstance[] => {
        const main = overriddenSymbolID ?? symbolData?.symbolID
        if (type !== 'INSTANCE' || !main || (!nested && guid.startsWith('I'))) return []
        return [{ id: guid, main, page }]
      }),
  )
}
