import type { Engine, NodeRecord } from '../../../../engine/index.ts'
import { isStyleNode, type StyleKind } from '../../../shared/styles/styles.ts'
import {
  type CollectionRecord,
  isHiddenName,
  parseValuesByMode,
  toCollectionRecord,
  toVariableRecord,
  type VariableRecord,
} from '../../../shared/variables/records.ts'
import { compareSortKeys } from '../../../shared/variables/sort-keys.ts'
import type { EditorController } from '../controller/controller.ts'
import { debounceToMicrotask } from '../controller/hooks.ts'
import { perFileService } from '../file-services.ts'

export type EditorCollection = CollectionRecord<NodeRecord>
export type EditorVariable = VariableRecord<NodeRecord>
export interface StyleRecord {
  id: string
  name: string
  kind: StyleKind
  description: string
  sortPosition: string
  /** Whether the style is left out when the file is published as a library. */
  hidden: boolean
  node: NodeRecord
}

export interface AssetLists {
  collections: readonly EditorCollection[]
  variables: readonly EditorVariable[]
  styles: readonly StyleRecord[]
}

/**
 * The variables and styles that belong to the file itself. `library` contains variables and styles that were copied
 * from libraries.
 */
export interface LocalAssets extends AssetLists {
  /** Id of the hidden page that contains the variables and styles. */
  internal: string | null
  library: AssetLists
  /** Finds variables and collections by id, including the copies from libraries. */
  lookup: {
    variable(id: string): EditorVariable | undefined
    collection(id: string): EditorCollection | undefined
  }
  style(id: string): StyleRecord | undefined
}

type HasEngine = Pick<EditorController, 'engine'>

export const NO_ASSETS: LocalAssets = {
  internal: null,
  collections: [],
  variables: [],
  styles: [],
  library: { collections: [], variables: [], styles: [] },
  lookup: { variable: () => undefined, collection: () => undefined },
  style: () => undefined,
}

function findInternalCanvasId({ engine }: HasEngine): string | null {
  const pages = new Set(engine.pages().map(({ guid }) => guid))
  const document = engine.readNode('0:0', { fields: [], childIds: true })
  const hidden = (document?.childIds ?? []).filter((id) => !pages.has(id))
  if (hidden.length < 2) return hidden[0] ?? null
  const rows = engine.readNodes(hidden, { fields: ['internalOnly'] })
  return rows.find((row) => row.type === 'CANVAS' && row.internalOnly)?.guid ?? null
}

export function toStyleRecord(node: NodeRecord): StyleRecord {
  const name = node.name ?? ''
  return {
    id: node.guid,
    name,
    kind: node.styleType as StyleKind,
    description: node.description ?? '',
    sortPosition: node.sortPosition ?? '',
    hidden: node.isPublishable === false || isHiddenName(name),
    node,
  }
}

/** Caches the variables and styles of a file. They are read again only after a change. */
class VariableIndex {
  #cache: { version: number; assets: LocalAssets } | null = null
  #version = 0
  readonly #offs: (() => void)[]
  readonly #listeners = new Set<() => void>()

  constructor(private readonly ed: HasEngine) {
    const tell = debounceToMicrotask(() => {
      for (const listener of [...this.#listeners]) listener()
    })
    const bump = () => {
      this.#version++
      tell()
    }
    // the engine reports every change, including undone ones and those of other people, even during an open undo step
    this.#offs = [ed.engine.on('VARIABLES_CHANGED', bump), ed.engine.on('STYLES_CHANGED', bump)]
  }

  readonly get = (): LocalAssets => {
    if (this.#cache?.version !== this.#version)
      this.#cache = { version: this.#version, assets: readAssets(this.ed) }
    return this.#cache!.assets
  }

  /** Clears the cache. Needed right after a change, because the event that reports it arrives later. */
  invalidate(): void {
    this.#cache = null
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  readonly getVersion = (): number => this.#version

  dispose(): void {
    for (const off of this.#offs.splice(0)) off()
    this.#listeners.clear()
  }
}

export const variableIndexOf = perFileService((ed: HasEngine) => new VariableIndex(ed))

/**
 * Caches the variable that was read from each node. A node that hasn't changed is still the same object, so only
 * changed variables are read again.
 */
const variablesByNode = new WeakMap<NodeRecord, EditorVariable>()
function readCachedVariable(node: NodeRecord): EditorVariable {
  let variable = variablesByNode.get(node)
  if (!variable) variablesByNode.set(node, (variable = toVariableRecord(node)))
  return variable
}

function readAssets(ed: HasEngine): LocalAssets {
  const { engine } = ed
  const internal = engine.destroyed ? null : findInternalCanvasId(ed)
  if (!internal) return NO_ASSETS
  const ids = engine.readNode(internal, { fields: [], childIds: true })?.childIds ?? []
  const nodes = engine.readNodes(ids).filter((node) => !node.isSoftDeleted)
  const collections = nodes.filter(({ type }) => type === 'VARIABLE_SET').map(toCollectionRecord)
  collections.sort(compareSortKeys)
  const byId = new Map(collections.map((each) => [each.id, each]))
  linkExtendedCollections(engine, collections, byId)
  const inCollection = new Map(collections.map(({ id }) => [id, [] as EditorVariable[]]))
  for (const node of nodes) {
    const variable = node.type === 'VARIABLE' && readCachedVariable(node)
    if (variable) inCollection.get(variable.collection)?.push(variable)
  }
  const variables = [...inCollection.values()].flatMap((list) => list.sort(compareSortKeys))
  const styles = nodes.filter(isStyleNode).map(toStyleRecord).sort(compareSortKeys)
  const variablesById = new Map(variables.map((each) => [each.id, each]))
  const stylesById = new Map(styles.map((each) => [each.id, each]))
  const part = (remote: boolean): AssetLists => {
    const belongs = ({ node }: { node: NodeRecord }) => !!node.sourceLibraryKey === remote
    return {
      collections: collections.filter(belongs),
      variables: variables.filter(belongs),
      styles: styles.filter(belongs),
    }
  }
  return {
    internal,
    ...part(false),
    library: part(true),
    lookup: { variable: (id) => variablesById.get(id), collection: (id) => byId.get(id) },
    style: (id) => stylesById.get(id),
  }
}

function linkExtendedCollections(
  engine: Engine,
  collections: readonly EditorCollection[],
  byId: ReadonlyMap<string, EditorCollection>,
) {
  const extensions = collections.filter(({ parent }) => parent)
  if (!extensions.length) return
  const rows = engine.readNodes(
    extensions.map(({ id }) => id),
    { fields: [], childIds: true },
  )
  const overrides = engine.readNodes(rows.flatMap(({ childIds }) => childIds ?? []))
  for (const extension of extensions) {
    const parent = byId.get(extension.parent!)
    if (parent) extension.parentCollection = parent
    for (const node of overrides) {
      const variable = node.overriddenVariableId?.guid
      if (node.type === 'VARIABLE_OVERRIDE' && variable && node.parentIndex?.guid === extension.id)
        extension.overrides.set(variable, parseValuesByMode(node.variableDataValues))
    }
  }
}

export const localAssets = (ed: HasEngine): LocalAssets => variableIndexOf(ed).get()

/**
 * Reads the variables and styles again. Needed right after a change, because the event that updates the cache arrives
 * later.
 */
export function reloadLocalAssets(ed: HasEngine): LocalAssets {
  const variables = variableIndexOf(ed)
  variables.invalidate()
  return variables.get()
}
