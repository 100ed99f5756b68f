/*
 * Lists the document's own components, styles, collections and variables, describes them for
 * callers, gives keys to assets that lack one, counts how library copies are used and records
 * published versions. Components are found by walking the layer tree, while styles come from the
 * internal page and variables are looked up by collection. The same listing feeds the
 * descriptions, the set of keys already taken and the lookup by key when versions are recorded.
 * Both reading calls update the engine's derived state before they list anything.
 */
import { isComponentSet } from '../../src/shared/document/layer-kinds.ts'
import { isStyleNode } from '../../src/shared/styles/styles.ts'
import { isHiddenName } from '../../src/shared/variables/records.ts'
import type { CallTable } from '../calls/run-call.ts'
import { variantsIn } from '../components/main-components.ts'
import type { Doc } from '../doc/doc.ts'
import { compareSiblings, type DocNode } from '../doc/node.ts'
import { type AssetInfo, E_BUSY, E_READONLY, OK } from '../engine.ts'
import type { EngineInstance } from '../instance.ts'
import { bySortPosition, collectionsOf, internalPageOf, variablesOf } from '../variables/asset-lists.ts'
import { assetRegistryOf } from '../variables/asset-registry.ts'
import { contentHashOf } from './content-hash.ts'
import { computeAssetKey } from './keys.ts'
import { assetKindOf } from './kinds.ts'

/**
 * Returns the components and component sets among layers and their descendants, in order. Each set is followed by its
 * variants.
 */
function listComponentsIn(layers: Iterable<DocNode>): DocNode[] {
  const found: DocNode[] = []
  const visit = (node: DocNode) => {
    // A library copy is skipped together with everything below it.
    if (node.rec.sourceLibraryKey) return
    // The walk stops at sets, components and instances, so a component nested inside one of these
    // is not listed by itself. Other layers are only passed through.
    if (isComponentSet(node)) found.push(node, ...variantsIn(node))
    else if (node.rec.type === 'SYMBOL') found.push(node)
    else if (node.rec.type !== 'INSTANCE') for (const child of node.nodes) visit(child)
  }
  for (const layer of layers) visit(layer)
  return found
}

/** Returns all components: those on pages first, then hidden ones. */
const listComponents = (doc: Doc): DocNode[] =>
  [...doc.pages, internalPageOf(doc)].flatMap((page) => listComponentsIn(page?.nodes ?? []))

/** Returns the document's own assets, without copies of library assets. */
export function listLocalAssets(doc: Doc): DocNode[] {
  const internal = (internalPageOf(doc)?.nodes ?? []).filter(({ rec }) => !rec.sourceLibraryKey)
  // The filter above has already made a new array, so sorting in place leaves the page's own order
  // alone.
  const styles = internal.filter(({ rec }) => isStyleNode(rec)).sort(bySortPosition)
  const registry = assetRegistryOf(doc)
  const collections = collectionsOf(doc)
  return [
    ...listComponents(doc),
    ...styles,
    ...collections.flatMap((collection) => [collection, ...variablesOf(registry, collection.key, true)]),
  ]
}

/**
 * Expects a node that has an asset kind. Optional fields are left out when they don't apply, while
 * missing texts become empty strings.
 */
export function describeAsset(node: DocNode): AssetInfo {
  const { rec } = node
  const set = isComponentSet(node.parent) ? node.parent! : null
  const name = rec.name ?? ''
  // Only an explicit false hides an asset; an unset flag does not. A variant is judged by its
  // set's name, and by its own only if the set has none, and it is also hidden when its set is not
  // publishable.
  const hidden =
    rec.isPublishable === false ||
    rec.isSymbolPublishable === false ||
    isHiddenName(set?.rec.name ?? name) ||
    (!!set && set.rec.isPublishable === false)
  const kind = assetKindOf(node)!
  const collection = rec.variableSetID?.guid
  return {
    id: node.key,
    kind,
    name,
    description: rec.description ?? '',
    key: rec.key ?? '',
    ...(rec.styleType && { styleType: rec.styleType }),
    ...(kind === 'VARIABLE' && {
      resolvedType: rec.variableResolvedType ?? 'FLOAT',
      collectionId: collection ? `${collection.sessionID}:${collection.localID}` : '',
    }),
    ...(set && { componentSetId: set.key }),
    ...containingFrameOf(node),
    hiddenFromPublishing: hidden,
    publishedVersion: rec.publishedVersion ?? '',
    softDeleted: !!(rec.isSoftDeleted || set?.rec.isSoftDeleted),
  }
}

/** Returns the page and the top-level frame that contain a component. */
function containingFrameOf(node: DocNode): { containingFrame?: Record<string, string> } {
  const { page } = node
  if (!page || page.rec.internalOnly) return {}
  let top = node
  // Climbs to the layer directly on the page. For page > frame A > component this ends at A, which
  // is reported; for page > set > variant it ends at the set, so only the page is reported.
  while (top.parent && top.parent !== page) top = top.parent
  const framed = top !== node && top.rec.type === 'FRAME' && !isComponentSet(top)
  return {
    containingFrame: {
      pageId: page.key,
      pageName: page.rec.name ?? '',
      ...(framed && { frameId: top.key, frameName: top.rec.name ?? '' }),
    },
  }
}

/**
 * Creates a key for an asset. The key is computed from the file's key and the asset's id, so that two users who do this
 * at the same time get the same key.
 */
function createAssetKey({ doc, key }: DocNode, takenKeys: ReadonlySet<string | undefined>): string {
  // if the key is taken, try the next one: an asset that was cut and pasted, or that comes from a branch, may have it
  // already
  for (let name = key; doc.file.key; name += '|') {
    // For an asset with id 1:5 the names tried are "1:5", "1:5|", "1:5||" and so on, until a key
    // is free.
    const made = computeAssetKey(doc.file.key, name)
    if (!takenKeys.has(made)) return made
  }
  // Reached only when the file has no key to compute from. The result is random, so here two users
  // get different keys. Padding keeps two digits per byte (7 becomes "07"), which makes 40
  // characters.
  const bytes = crypto.getRandomValues(new Uint8Array(20))
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
}

/**
 * Unknown ids are dropped, so the result can be shorter than the list asked for. Without ids it
 * covers all local assets.
 */
export function ensureAssetsHaveKeys(engine: EngineInstance, ids?: readonly string[]) {
  const asked = ids ? ids.flatMap((id) => engine.doc.node(id) ?? []) : listLocalAssets(engine.doc)
  const lacking = asked.filter((node) => assetKindOf(node) && !node.rec.key)
  const mayWrite = !engine.readOnly || engine.canWriteAnnotations
  // Nothing is written while a gesture step is open or when writing is not allowed; the assets
  // then come back with an empty key.
  if (lacking.length && mayWrite && engine.steps.open !== 'gesture') {
    const taken = new Set(listLocalAssets(engine.doc).map(({ rec }) => rec.key))
    engine.writeSystem((write) => {
      for (const node of lacking) write.set(node, { key: createAssetKey(node, taken) })
    })
  }
  // Keys are read after the write, so new ones are included.
  return asked.map((node) => ({ id: node.key, key: node.rec.key ?? '' }))
}

export const listCalls = {
  localAssets(engine, { listOnly = false, hashMains = true, within } = {}) {
    engine.updateDerivedState()
    // With `within`, only components and sets are found, never styles or variables.
    const listed = within
      ? listComponentsIn(within.flatMap((id) => engine.doc.node(id) ?? []))
      : listLocalAssets(engine.doc)
    return listed.map((node) => {
      const info = describeAsset(node)
      const main = info.kind === 'COMPONENT' || info.kind === 'COMPONENT_SET'
      // Turning off `hashMains` drops the hash for components and sets only; `listOnly` drops it
      // for everything.
      return listOnly || (main && !hashMains) ? info : { ...info, versionHash: contentHashOf(node) }
    })
  },

  ensureAssetKeys: ensureAssetsHaveKeys,

  libraryUsage(engine) {
    engine.updateDerivedState()
    const registry = assetRegistryOf(engine.doc)
    // if there are several copies of an asset, the latest one comes last
    return [...registry.copies].sort(compareSiblings).flatMap((copy) => {
      // Variants follow their set and take library key and version from it, as these are read from
      // the copy's root.
      const set = isComponentSet(copy) ? variantsIn(copy) : []
      return [copy, ...set].map((node) => {
        const { rec } = node
        const collection = rec.variableSetID?.guid && engine.doc.node(rec.variableSetID.guid)
        return {
          id: node.key,
          libraryKey: copy.rec.sourceLibraryKey!,
          key: rec.key ?? '',
          version: copy.rec.version ?? '',
          publishID: '',
          kind: assetKindOf(node) ?? '',
          name: rec.name ?? '',
          ...(rec.styleType && { styleType: rec.styleType }),
          ...(collection && { collectionKey: collection.rec.key ?? '' }),
          ...(node !== copy && { componentSetId: copy.key, componentSetKey: copy.rec.key ?? '' }),
          usageCount: countUses(node, registry.nodesUsing(node.key).length),
        }
      })
    })
  },

  // Keys that match no local asset are skipped, and the call still returns OK.
  markPublished(engine, assets) {
    if (engine.busy) return E_BUSY
    if (engine.readOnly) return E_READONLY
    // If two assets share a key, the one listed last receives the version.
    const byKey = new Map(
      listLocalAssets(engine.doc).flatMap((node) => (node.rec.key ? [[node.rec.key, node] as const] : [])),
    )
    engine.writeSystem((write) => {
      for (const { key, versionHash: version } of assets) {
        const node = byKey.get(key)
        if (!node) continue
        // A null version clears the published one and leaves `libraryMoveInfo` as it is.
        write.set(node, {
          publishedVersion: version ?? undefined,
          ...(version && node.rec.libraryMoveInfo && { libraryMoveInfo: undefined }),
        })
      }
    })
    return OK
  },
} satisfies CallTable

/** Returns how often an asset is used. Uses of a variant count for its component set. */
const countUses = (node: DocNode, directUses: number): number =>
  isComponentSet(node)
    ? variantsIn(node).reduce(
        (sum, variant) => sum + assetRegistryOf(node.doc).nodesUsing(variant.key).length,
        directUses,
      )
    : directUses
