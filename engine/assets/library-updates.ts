import type { CallTable } from '../calls/run-call.ts'
import { changeComponentsKeepingOverrides } from '../components/carry-overrides.ts'
import { prepareOverrideTransfer } from '../components/commands/keep-overrides.ts'
import { redirectOverrides } from '../components/commands/move-out-component.ts'
import {
  type ComponentData,
  componentDataOf,
  containingComponent,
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
import { extensionsOf, updateInheritedModes } from '../variables/extended-collections.ts'
import { LookComparison } from './changed-looks.ts'
import { assetLayersOf } from './content-hash.ts'
import { assetKindOf } from './kinds.ts'
import {
  collectRenamedIds,
  pairedIds,
  pairLayersByKey,
  pairLayersByName,
  type RenamedIds,
} from './layer-pairs.ts'
import { keepUnboundValues, LibraryCopies, type ReceivedAsset, readPayloads } from './library-copies.ts'

const failedResult = (status: number) => ({ status, assets: [], images: [] })

function importAssets(
  it: EngineInstance,
  payloads: readonly unknown[],
  options: LibraryImport,
): LibraryResult<ImportedAsset> {
  const read = tryReadPayloads(it, payloads)
  if (!read || !options.libraryKey) return failedResult(E_INVALID)
  if (it.readOnly) return failedResult(E_READONLY)
  if (it.steps.open === 'gesture') return failedResult(E_BUSY)
  const keys = options.keys ?? [...read.keys()]
  // never add a second copy of a collection: modes chosen for the first would have no effect on it
  const renewed = keys.filter((key) => !read.get(key)?.root.type?.startsWith('VARIABLE'))
  const copies = new LibraryCopies(it, options.libraryKey, read, new Set(options.asNew ? renewed : []))
  // imported assets aren't part of the undo history: undoing the insertion of an instance keeps its component
  it.steps.run(
    '',
    () => {
      for (const key of keys) copies.take(key)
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

function tryReadPayloads(
  it: EngineInstance,
  payloads: readonly unknown[],
): Map<string, ReceivedAsset> | null {
  try {
    return readPayloads(payloads)
  } catch (error) {
    it.lastError = error instanceof Error ? error.message : String(error)
    return null
  }
}

function updateAssets(
  it: EngineInstance,
  payloads: readonly unknown[],
  options: LibraryUpdate,
): LibraryResult<UpdatedAsset> {
  const read = tryReadPayloads(it, payloads)
  if (!read) return failedResult(E_INVALID)
  if (it.readOnly) return failedResult(E_READONLY)
  if (it.steps.open === 'gesture') return failedResult(E_BUSY)
  const { libraryKey } = options
  const copies = new LibraryCopies(it, libraryKey, read)
  const only = options.copies && new Set(options.copies)
  const assets: UpdatedAsset[] = []
  const looks = new LookComparison(it.doc)
  it.steps.run('Update library assets', () => {
    joinDuplicateVariables(it, libraryKey)
    const redirected: { copy: DocNode; key: string; target: DocNode }[] = []
    for (const { fromKey, toKey: key, fromLibraryKey = libraryKey } of options.redirects ?? [])
      for (const copy of findCopies(it, fromKey, fromLibraryKey, only)) {
        const target =
          findVariantOfFormerComponent(copies, read.get(key), fromKey) ?? copies.findCopy(key) ?? copy
        if (target === copy && !read.has(key)) continue
        if (target === copy) copies.announceRedirect(copy, key)
        redirected.push({ copy, key, target })
        assets.push({ key, libraryKey, updated: true })
      }
    for (const { copy, key, target } of redirected)
      if (target === copy) updateCopy(copies, read.get(key)!, copy)
    for (const { copy, target } of redirected) if (target !== copy) replaceAsset(it, copy, target)
    for (const key of options.keys ?? [...read.keys()]) {
      const payload = read.get(key)
      if (!payload) continue
      for (const copy of findCopies(it, key, libraryKey, only)) {
        if (!payload.versionHash || copy.rec.version !== payload.versionHash) {
          looks.rememberLook(copy)
          updateCopy(copies, payload, copy)
        }
        assets.push({ key, libraryKey, updated: true })
      }
    }
    // mark designs as changed if their status says that they are ready for development
    updateEditTimesAround(it.doc, looks.findChangedLayers())
  })
  return { status: OK, assets, images: [] }
}

/**
 * Returns the variant that a component became when the library turned it into a component set. Null if the received set
 * has no such variant.
 */
function findVariantOfFormerComponent(
  copies: LibraryCopies,
  payload: ReceivedAsset | undefined,
  key: string,
): DocNode | null {
  if (!payload?.layers.some((layer) => layer !== payload.root && layer.key === key)) return null
  const set = copies.take(payload.key)
  const variant = () => set?.nodes.find(({ rec }) => rec.key === key) ?? null
  if (set && !variant()) updateCopy(copies, payload, set)
  return variant()
}

/** Joins several copies of the same variable or collection into one. */
function joinDuplicateVariables(it: EngineInstance, library: string) {
  for (const type of ['VARIABLE', 'VARIABLE_SET'] as const) {
    const kept = new Map<string, DocNode>()
    for (const copy of [...assetRegistryOf(it.doc).copies]) {
      const { key, sourceLibraryKey } = copy.rec
      if (copy.type !== type || !key || sourceLibraryKey !== library) continue
      const first = kept.get(key)
      if (first) replaceAsset(it, copy, first)
      else kept.set(key, copy)
    }
  }
}

const findCopies = (
  it: EngineInstance,
  key: string,
  library: string,
  only: ReadonlySet<string> | undefined,
) =>
  [...assetRegistryOf(it.doc).copies].filter(
    ({ rec, key: id }) => rec.key === key && rec.sourceLibraryKey === library && (!only || only.has(id)),
  )

function updateCopy(copies: LibraryCopies, payload: ReceivedAsset, copy: DocNode) {
  const { it } = copies
  copies.write(payload, copy)
  it.settle()
  for (const extension of extensionsOf(it.doc, copy))
    if (!extension.rec.sourceLibraryKey) updateInheritedModes(it, extension, copy)
}

/**
 * Finds instances in a component that are detached, so plain frames, in the new version. `tell` passes their overrides
 * on to the frame.
 */
const findDetachedInstances = (it: EngineInstance, layers: Iterable<DocNode>, { keys }: ComponentData) =>
  [...layers].flatMap((layer) => {
    const frame = layer.type === 'INSTANCE' && keys.get(layerKeyOf(layer.rec))
    return frame && frame.type !== 'INSTANCE' ? [{ frame, tell: prepareOverrideTransfer(it, layer) }] : []
  })

/** Makes everything that refers to one asset, or to a layer in it, refer to another, and deletes the first. */
function replaceAsset(it: EngineInstance, oldAsset: DocNode, newAsset: DocNode) {
  it.settle()
  const write = it.steps.write!
  const shelf = assetRegistryOf(it.doc)
  const inside = new Set(assetLayersOf(oldAsset))
  const records = [...inside].map(({ rec }) => rec)
  // if the component only became a variant, its layers still have their keys
  const isSame = newAsset.type === 'SYMBOL' && newAsset.rec.key === oldAsset.rec.key
  const pairs = (isSame ? pairLayersByKey : pairLayersByName)(records, newAsset)
  const guids = pairedIds(pairs)
  // a variant that the other set lacks is replaced by that set's first one
  for (const { key, type } of oldAsset.nodes)
    if (type === 'SYMBOL' && !guids.has(key)) guids.set(key, newAsset.guid)
  const modes: RenamedIds = { keys: new Map(), parts: new Map() }
  if (oldAsset.type === 'VARIABLE_SET') collectRenamedIds(records, pairs, modes)
  const users = new Set([...guids.keys()].flatMap((id) => shelf.usersOf(id)))
  for (const layer of inside) users.delete(layer)
  // outer instances may also have overrides for these nested instances
  const reached = new Set(users)
  for (const user of reached) {
    const main = containingComponent(user)
    if (main) for (const outer of shelf.usersOf(main.key)) reached.add(outer)
  }
  const instances = [...reached].filter(({ type }) => type === 'INSTANCE')
  if (isSame) {
    const before = new Map([...pairs].map(([rec, own]) => [own, it.doc.node(rec.guid) ?? undefined]))
    keepUnboundValues(
      it,
      [...inside],
      assetLayersOf(newAsset).map((own) => ({ rec: own.rec, kept: before.get(own) })),
    )
  }
  const keys = isSame ? [...componentDataOf(oldAsset, it.doc).keys.keys()] : []
  const detached = isSame ? findDetachedInstances(it, inside, componentDataOf(newAsset, it.doc)) : []
  changeComponentsKeepingOverrides(it, instances, () => {
    for (const user of users) {
      const { guid, parentIndex, ...rec } = replaceIds(user.rec, guids, { parts: modes.parts })
      write.set(user, rec)
    }
  })
  // some of its layers may be part of a nested component now
  if (isSame)
    redirectOverrides(
      it,
      newAsset,
      new Set(keys.filter((key) => !componentDataOf(newAsset, it.doc).keys.has(key))),
    )
  for (const { frame, tell } of detached) tell(frame)
  write.remove(oldAsset)
  // until layout and indexes are updated, lookups by key still find the deleted copy
  it.settle()
}

export const updateCalls = {
  importAssets,
  updateAssets,
  applyLibraryUpdate: updateAssets,
} satisfies CallTable
