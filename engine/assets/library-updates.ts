import type { CallTable } from '../calls/run-call.ts'
import { changeComponentsKeepingOverrides } from '../components/carry-overrides.ts'
import { prepareOverrideTransfer } from '../components/commands/keep-overrides.ts'
import { redirectOverridesIntoComponent } from '../components/commands/move-out-component.ts'
import {
  type ComponentData,
  closestComponent,
  componentDataOf,
  layerKeyOf,
} from '../components/main-components.ts'
import type { DocNode } from '../doc/node.ts'
import { replaceIds } from '../doc/record-values.ts'
import {
  E_BUSY,
  E_INVALID,
  E_READONLY,
  type ImportedAsset,
  type LibraryImport,
  type LibraryResult,
  type LibraryUpdate,
  OK,
  type UpdatedAsset,
} from '../engine.ts'
import type { EngineInstance } from '../instance.ts'
import { updateEditTimesAround } from '../steps/steps.ts'
import { assetRegistryOf } from '../variables/asset-registry.ts'
import { collectionsExtending, updateInheritedModes } from '../variables/extended-collections.ts'
import { AssetChangeTracker } from './changed-looks.ts'
import { listSubtreeNodes } from './content-hash.ts'
import { assetKindOf } from './kinds.ts'
import {
  collectIdReplacements,
  type IdReplacements,
  pairedIds,
  pairLayersByKey,
  pairLayersByName,
} from './layer-pairs.ts'
import {
  keepValuesOfRemovedBindings,
  LibraryCopies,
  parseAssetPayloads,
  type ReceivedAsset,
} from './library-copies.ts'

const failedResult = (status: number) => ({ status, assets: [], images: [] })

function importAssets(
  engine: EngineInstance,
  payloads: readonly unknown[],
  options: LibraryImport,
): LibraryResult<ImportedAsset> {
  const read = tryParsePayloads(engine, payloads)
  if (!read || !options.libraryKey) return failedResult(E_INVALID)
  if (engine.readOnly) return failedResult(E_READONLY)
  if (engine.steps.open === 'gesture') return failedResult(E_BUSY)
  const keys = options.keys ?? [...read.keys()]
  // always reuse an existing variable or collection: modes that were chosen for it would have no effect on a second
  // copy
  const renewed = keys.filter((key) => !read.get(key)?.root.type?.startsWith('VARIABLE'))
  const copies = new LibraryCopies(engine, options.libraryKey, read, new Set(options.asNew ? renewed : []))
  // the import isn't part of the undo history: if the user undoes the insertion of an instance, its component stays in
  // the file
  engine.steps.run(
    '',
    () => {
      for (const key of keys) copies.getOrCreateCopy(key)
    },
    'system',
  )
  return {
    status: OK,
    images: [],
    assets: [...copies.done].map(([key, { node, created }]) => ({
      id: node.key,
      key,
      libraryKey: node.rec.sourceLibraryKey ?? options.libraryKey,
      kind: assetKindOf(node),
      created,
    })),
  }
}

function tryParsePayloads(
  engine: EngineInstance,
  payloads: readonly unknown[],
): Map<string, ReceivedAsset> | null {
  try {
    return parseAssetPayloads(payloads)
  } catch (error) {
    engine.lastError = error instanceof Error ? error.message : String(error)
    return null
  }
}

function updateAssets(
  engine: EngineInstance,
  payloads: readonly unknown[],
  options: LibraryUpdate,
): LibraryResult<UpdatedAsset> {
  const read = tryParsePayloads(engine, payloads)
  if (!read) return failedResult(E_INVALID)
  if (engine.readOnly) return failedResult(E_READONLY)
  if (engine.steps.open === 'gesture') return failedResult(E_BUSY)
  const { libraryKey } = options
  const copies = new LibraryCopies(engine, libraryKey, read)
  const only = options.copies && new Set(options.copies)
  const assets: UpdatedAsset[] = []
  const looks = new AssetChangeTracker(engine.doc)
  engine.steps.run('Update library assets', () => {
    mergeDuplicateVariables(engine, libraryKey)
    const redirected: { copy: DocNode; key: string; target: DocNode }[] = []
    for (const { fromKey, toKey: key, fromLibraryKey = libraryKey } of options.redirects ?? [])
      for (const copy of findCopies(engine, fromKey, fromLibraryKey, only)) {
        const target =
          importVariantForFormerComponent(copies, read.get(key), fromKey) ??
          copies.findCopyOrOwnAsset(key) ??
          copy
        if (target === copy && !read.has(key)) continue
        if (target === copy) copies.announceRedirect(copy, key)
        redirected.push({ copy, key, target })
        assets.push({ key, libraryKey, updated: true })
      }
    for (const { copy, key, target } of redirected)
      if (target === copy) updateCopy(copies, read.get(key)!, copy)
    for (const { copy, target } of redirected)
      if (target !== copy) replaceAndDeleteAsset(engine, copy, target)
    for (const key of options.keys ?? [...read.keys()]) {
      const payload = read.get(key)
      if (!payload) continue
      for (const copy of findCopies(engine, key, libraryKey, only)) {
        if (!payload.versionHash || copy.rec.version !== payload.versionHash) {
          looks.snapshotBeforeUpdate(copy)
          updateCopy(copies, payload, copy)
        }
        assets.push({ key, libraryKey, updated: true })
      }
    }
    // update the edit times of designs that use changed assets, so that designs marked as ready for development show as
    // changed
    updateEditTimesAround(engine.doc, looks.findAffectedLayers())
  })
  return { status: OK, assets, images: [] }
}

/**
 * Returns the variant that a component became when the library turned it into a component set. Null if the received set
 * has no such variant.
 */
function importVariantForFormerComponent(
  copies: LibraryCopies,
  payload: ReceivedAsset | undefined,
  componentKey: string,
): DocNode | null {
  if (!payload?.layers.some((layer) => layer !== payload.root && layer.key === componentKey)) return null
  const set = copies.getOrCreateCopy(payload.key)
  const variant = () => set?.nodes.find(({ rec }) => rec.key === componentKey) ?? null
  if (set && !variant()) updateCopy(copies, payload, set)
  return variant()
}

/** Joins several copies of the same variable or collection into one. */
function mergeDuplicateVariables(engine: EngineInstance, libraryKey: string) {
  for (const type of ['VARIABLE', 'VARIABLE_SET'] as const) {
    const kept = new Map<string, DocNode>()
    for (const copy of [...assetRegistryOf(engine.doc).copies]) {
      const { key, sourceLibraryKey } = copy.rec
      if (copy.type !== type || !key || sourceLibraryKey !== libraryKey) continue
      const first = kept.get(key)
      if (first) replaceAndDeleteAsset(engine, copy, first)
      else kept.set(key, copy)
    }
  }
}

const findCopies = (
  engine: EngineInstance,
  key: string,
  library: string,
  only: ReadonlySet<string> | undefined,
) =>
  [...assetRegistryOf(engine.doc).copies].filter(
    ({ rec, key: id }) => rec.key === key && rec.sourceLibraryKey === library && (!only || only.has(id)),
  )

function updateCopy(copies: LibraryCopies, payload: ReceivedAsset, copy: DocNode) {
  const { it } = copies
  copies.writeCopy(payload, copy)
  it.updateDerivedState()
  for (const extension of collectionsExtending(it.doc, copy))
    if (!extension.rec.sourceLibraryKey) updateInheritedModes(it, extension, copy)
}

/**
 * Finds a component's instances that were detached in its new version, and so are plain frames there. `tell` transfers
 * an instance's overrides to the frame.
 */
const findDetachedInstances = (
  engine: EngineInstance,
  layers: Iterable<DocNode>,
  { layersByKey }: ComponentData,
) =>
  [...layers].flatMap((layer) => {
    const frame = layer.type === 'INSTANCE' && layersByKey.get(layerKeyOf(layer.rec))
    return frame && frame.type !== 'INSTANCE' ? [{ frame, tell: prepareOverrideTransfer(engine, layer) }] : []
  })

/**
 * Replaces an asset: redirects all references to the old asset or its layers to the new one, and deletes the old one.
 */
function replaceAndDeleteAsset(engine: EngineInstance, oldAsset: DocNode, newAsset: DocNode) {
  engine.updateDerivedState()
  const write = engine.steps.write!
  const registry = assetRegistryOf(engine.doc)
  const inside = new Set(listSubtreeNodes(oldAsset))
  const records = [...inside].map(({ rec }) => rec)
  // if the component has merely become a variant, its layers still have the same keys
  const isSame = newAsset.type === 'SYMBOL' && newAsset.rec.key === oldAsset.rec.key
  const pairs = (isSame ? pairLayersByKey : pairLayersByName)(records, newAsset)
  const guids = pairedIds(pairs)
  // if the new set lacks a variant, redirect the references to the set itself, which means the set's first variant
  for (const { key, type } of oldAsset.nodes)
    if (type === 'SYMBOL' && !guids.has(key)) guids.set(key, newAsset.guid)
  const modes: IdReplacements = { keys: new Map(), parts: new Map() }
  if (oldAsset.type === 'VARIABLE_SET') collectIdReplacements(records, pairs, modes)
  const users = new Set([...guids.keys()].flatMap((id) => registry.nodesUsing(id)))
  for (const layer of inside) users.delete(layer)
  // include outer instances, as they may override the layers of these nested instances
  const reached = new Set(users)
  for (const user of reached) {
    const main = closestComponent(user)
    if (main) for (const outer of registry.nodesUsing(main.key)) reached.add(outer)
  }
  const instances = [...reached].filter(({ type }) => type === 'INSTANCE')
  if (isSame) {
    const before = new Map([...pairs].map(([rec, own]) => [own, engine.doc.node(rec.guid) ?? undefined]))
    keepValuesOfRemovedBindings(
      engine,
      [...inside],
      listSubtreeNodes(newAsset).map((own) => ({ rec: own.rec, kept: before.get(own) })),
    )
  }
  const keys = isSame ? [...componentDataOf(oldAsset, engine.doc).layersByKey.keys()] : []
  const detached = isSame ? findDetachedInstances(engine, inside, componentDataOf(newAsset, engine.doc)) : []
  changeComponentsKeepingOverrides(engine, instances, () => {
    for (const user of users) {
      const { guid, parentIndex, ...rec } = replaceIds(user.rec, guids, { parts: modes.parts })
      write.set(user, rec)
    }
  })
  // layers that are missing in the new asset may now be part of a nested component, so redirect their overrides to it
  if (isSame)
    redirectOverridesIntoComponent(
      engine,
      newAsset,
      new Set(keys.filter((key) => !componentDataOf(newAsset, engine.doc).layersByKey.has(key))),
    )
  for (const { frame, tell } of detached) tell(frame)
  write.remove(oldAsset)
  // until layout and indexes are updated, lookups by key still find the deleted copy
  engine.updateDerivedState()
}

export const updateCalls = {
  importAssets,
  updateAssets,
  applyLibraryUpdate: updateAssets,
} satisfies CallTable
