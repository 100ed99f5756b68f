import type { NodeRecord } from '../../../../engine/index.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { LibraryAsset, LibraryVersion } from '../../../shared/store/index.ts'
import { isStyleNode } from '../../../shared/styles/styles.ts'
import { colorVariableId, toCollectionRecord, toVariableRecord } from '../../../shared/variables/records.ts'
import { compareSortKeys } from '../../../shared/variables/sort-keys.ts'
import {
  type Literal,
  resolveVariable,
  type VariableLookup,
  type VariableValue,
} from '../../../shared/variables/values.ts'
import {
  type EditorCollection,
  type EditorVariable,
  type LocalAssets,
  type StyleRecord,
  toStyleRecord,
} from '../variables/variable-index.ts'
import type { LibraryState } from './library-index.ts'
import type { LibraryAssetNodes } from './read-payloads.ts'

/** Identifies the library from which an asset comes. */
export interface LibrarySource {
  library: string
  libraryName: string
  /** The asset's key in the library. */
  key: string
  /** Whether the file already has a copy of the asset. If so, this record describes the copy. */
  imported: boolean
}
export type Remote<Asset> = Asset & { remote: LibrarySource }

/**
 * The collections, variables and styles that pickers offer from one library. If the file has no copy of an asset, its
 * id is `library/key`.
 */
export interface RemoteAssets {
  library: string
  name: string
  collections: Remote<EditorCollection>[]
  variables: Remote<EditorVariable>[]
  styles: Remote<StyleRecord>[]
  /** Finds the variables and collections of this library, including hidden ones, and those of the file. */
  lookup: VariableLookup
}

const NONE: LibraryAssetNodes = new Map()

/** Returns the assets of each library that is added to the file and has been read. */
export const listRemoteAssets = (
  { enabled, manifests, names }: LibraryState,
  localAssets: LocalAssets,
  nodesByLibrary: ReadonlyMap<string, LibraryAssetNodes>,
): RemoteAssets[] =>
  enabled.flatMap((library) => {
    const manifest = manifests.get(library)
    const name = names.get(library) ?? t('Library')
    return manifest
      ? [readLibraryAssets(manifest, { library, name }, localAssets, nodesByLibrary.get(library) ?? NONE)]
      : []
  })

function readLibraryAssets(
  manifest: LibraryVersion,
  { library, name }: Pick<RemoteAssets, 'library' | 'name'>,
  localAssets: LocalAssets,
  assetNodes: LibraryAssetNodes,
): RemoteAssets {
  const copiesOf = <Asset extends { node: NodeRecord }>(list: readonly Asset[]) =>
    new Map(
      list.flatMap((copy) =>
        copy.node.sourceLibraryKey === library && copy.node.key ? [[copy.node.key, copy] as const] : [],
      ),
    )
  /**
   * Maps the ids that assets have in the library file to their ids in this file. The library's assets refer to each
   * other by their ids in the library file.
   */
  const ids = new Map<string, string>()
  const readAssets = <Asset extends { id: string }>(
    kind: LibraryAsset['kind'],
    copies: ReadonlyMap<string, Asset>,
    read: (node: NodeRecord) => Asset | null,
  ) =>
    manifest.assets.flatMap((asset): { record: Remote<Asset>; hidden: boolean }[] => {
      if (asset.kind !== kind) return []
      const { key, guid } = asset
      const copy = copies.get(key)
      const root = assetNodes.get(key)
      const record = copy ?? (root && read(root))
      if (!record) return []
      const id = copy?.id ?? `${library}/${key}`
      ids.set(guid, id)
      const remote = { library, libraryName: name, key, imported: !!copy }
      return [{ record: { ...record, id, remote }, hidden: !!asset.dependencyOnly }]
    })

  const { library: held, lookup } = localAssets
  const collections = readAssets('VARIABLE_COLLECTION', copiesOf(held.collections), toCollectionRecord).map(
    ({ record }) => record,
  )
  const variables = readAssets('VARIABLE', copiesOf(held.variables), toVariableRecord)
  for (const { record } of variables) {
    if (record.remote.imported) continue
    record.collection = ids.get(record.collection) ?? record.collection
    record.values = new Map([...record.values].map(([mode, value]) => [mode, replaceAliasId(value, ids)]))
  }
  const variablesById = new Map(variables.map(({ record }) => [record.id, record]))
  const collectionsById = new Map(collections.map((record) => [record.id, record]))
  const within: VariableLookup = {
    variable: (id) => lookup.variable(id) ?? variablesById.get(id),
    collection: (id) => lookup.collection(id) ?? collectionsById.get(id),
  }
  const styles = readAssets('STYLE', copiesOf(held.styles), (node) =>
    isStyleNode(node)
      ? toStyleRecord(withVariableColors(node, (id) => resolveVariable(ids.get(id) ?? '', within)))
      : null,
  )
  const offered = <Asset>(list: { record: Asset; hidden: boolean }[]) =>
    list.flatMap(({ record, hidden }) => (hidden ? [] : [record]))
  return {
    library,
    name,
    collections: collections.sort(compareSortKeys),
    variables: offered(variables),
    styles: offered(styles).sort(compareSortKeys),
    lookup: within,
  }
}

/**
 * Returns the style's node with the current values of its colour variables. The colours stored in the node itself may
 * be outdated.
 */
function withVariableColors(
  node: NodeRecord,
  valueOfVariable: (variable: string) => Literal | null,
): NodeRecord {
  if (!node.fillPaints?.some(colorVariableId)) return node
  const fillPaints = node.fillPaints.map((paint) => {
    const bound = colorVariableId(paint)
    const color = bound && valueOfVariable(bound)
    return color ? { ...paint, color: color as typeof paint.color } : paint
  })
  return { ...node, fillPaints }
}

const replaceAliasId = (value: VariableValue, ids: ReadonlyMap<string, string>): VariableValue =>
  value.kind === 'alias' ? { kind: 'alias', id: ids.get(value.id) ?? '' } : value

/** Returns the value of a library's variable in the first mode of its collection. */
export const remoteVariableValue = (variable: string, { lookup }: RemoteAssets): Literal | null =>
  resolveVariable(variable, lookup)
