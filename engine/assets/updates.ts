import type { Calls } from '../calls/table.ts'
import { carryOver } from '../components/carry.ts'
import { leadInside } from '../components/commands/extract.ts'
import { handOver } from '../components/commands/handover.ts'
import { effectiveKey, type Main, mainAround, mainRecord } from '../components/mains.ts'
import type { DocNode } from '../doc/node.ts'
import { mapGuids } from '../doc/walk.ts'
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
import { stampAround } from '../steps/steps.ts'
import { extensionsOf, followParent } from '../variables/extensions.ts'
import { shelfOf } from '../variables/shelf.ts'
import { layersOf } from './content.ts'
import { Copies, keepLeft, type Payload, readPayloads } from './copies.ts'
import { kindOfAsset } from './kinds.ts'
import { Looks } from './looks.ts'
import { nodeIds, noteRenamed, pairedByKey, pairedByName, type Renamed } from './pairs.ts'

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
  const copies = new Copies(it, options.libraryKey, read, new Set(options.asNew ? renewed : []))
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
      kind: kindOfAsset(node),
      created,
    })),
  }
}

function tryReadPayloads(it: EngineInstance, payloads: readonly unknown[]): Map<string, Payload> | null {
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
  const copies = new Copies(it, libraryKey, read)
  const only = options.copies && new Set(options.copies)
  const assets: UpdatedAsset[] = []
  const looks = new Looks(it.doc)
  it.steps.run('Update library assets', () => {
    joinDuplicateVariables(it, libraryKey)
    const redirected: { copy: DocNode; key: string; target: DocNode }[] = []
    for (const { fromKey, toKey: key, fromLibraryKey = libraryKey } of options.redirects ?? [])
      for (const copy of findCopies(it, fromKey, fromLibraryKey, only)) {
        const target =
          findVariantOfFormerComponent(copies, read.get(key), fromKey) ?? copies.find(key) ?? copy
        if (target === copy && !read.has(key)) continue
        if (target === copy) copies.redirect(copy, key)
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
          looks.note(copy)
          updateCopy(copies, payload, copy)
        }
        assets.push({ key, libraryKey, updated: true })
      }
    }
    // mark designs as changed if their status says that they are ready for development
    stampAround(it.doc, looks.different())
  })
  return { status: OK, assets, images: [] }
}

/**
 * Returns the variant that a component became when the library turned it into a component set. Null if the received set
 * has no such variant.
 */
function findVariantOfFormerComponent(
  copies: Copies,
  payload: Payload | undefined,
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
    for (const copy of [...shelfOf(it.doc).copies]) {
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
  [...shelfOf(it.doc).copies].filter(
    ({ rec, key: id }) => rec.key === key && rec.sourceLibraryKey === library && (!only || only.has(id)),
  )

function updateCopy(copies: Copies, payload: Payload, copy: DocNode) {
  const { it } = copies
  copies.write(payload, copy)
  it.settle()
  for (const extension of extensionsOf(it.doc, copy))
    if (!extension.rec.sourceLibraryKey) followParent(it, extension, copy)
}

/**
 * Finds instances in a component that are detached, so plain frames, in the new version. `tell` passes their overrides
 * on to the frame.
 */
const findDetachedInstances = (it: EngineInstance, layers: Iterable<DocNode>, { keys }: Main) =>
  [...layers].flatMap((layer) => {
    const frame = layer.type === 'INSTANCE' && keys.get(effectiveKey(layer.rec))
    return frame && frame.type !== 'INSTANCE' ? [{ frame, tell: handOver(it, layer) }] : []
  })

/** Makes everything that refers to one asset, or to a layer in it, refer to another, and deletes the first. */
function replaceAsset(it: EngineInstance, oldAsset: DocNode, newAsset: DocNode) {
  it.settle()
  const write = it.steps.write!
  const shelf = shelfOf(it.doc)
  const inside = new Set(layersOf(oldAsset))
  const records = [...inside].map(({ rec }) => rec)
  // if the component only became a variant, its layers still have their keys
  const isSame = newAsset.type === 'SYMBOL' && newAsset.rec.key === oldAsset.rec.key
  const pairs = (isSame ? pairedByKey : pairedByName)(records, newAsset)
  const guids = nodeIds(pairs)
  // a variant that the other set lacks is replaced by that set's first one
  for (const { key, type } of oldAsset.nodes)
    if (type === 'SYMBOL' && !guids.has(key)) guids.set(key, newAsset.guid)
  const modes: Renamed = { keys: new Map(), parts: new Map() }
  if (oldAsset.type === 'VARIABLE_SET') noteRenamed(records, pairs, modes)
  const users = new Set([...guids.keys()].flatMap((id) => shelf.users(id)))
  for (const layer of inside) users.delete(layer)
  // outer instances may also have overrides for these nested instances
  const reached = new Set(users)
  for (const user of reached) {
    const main = mainAround(user)
    if (main) for (const outer of shelf.users(main.key)) reached.add(outer)
  }
  const instances = [...reached].filter(({ type }) => type === 'INSTANCE')
  if (isSame) {
    const before = new Map([...pairs].map(([rec, own]) => [own, it.doc.node(rec.guid) ?? undefined]))
    keepLeft(
      it,
      [...inside],
      layersOf(newAsset).map((own) => ({ rec: own.rec, kept: before.get(own) })),
    )
  }
  const keys = isSame ? [...mainRecord(oldAsset, it.doc).keys.keys()] : []
  const detached = isSame ? findDetachedInstances(it, inside, mainRecord(newAsset, it.doc)) : []
  carryOver(it, instances, () => {
    for (const user of users) {
      const { guid, parentIndex, ...rec } = mapGuids(user.rec, guids, { parts: modes.parts })
      write.set(user, rec)
    }
  })
  // some of its layers may be part of a nested component now
  if (isSame)
    leadInside(it, newAsset, new Set(keys.filter((key) => !mainRecord(newAsset, it.doc).keys.has(key))))
  for (const { frame, tell } of detached) tell(frame)
  write.remove(oldAsset)
  // until layout and indexes are updated, lookups by key still find the deleted copy
  it.settle()
}

export const updateCalls = { importAssets, updateAssets, applyLibraryUpdate: updateAssets } satisfies Calls
