import { type GUID, guidKey, type NodeChange, parseGuid } from '../../src/shared/schema/index.ts'
import { idText } from '../../src/shared/variables/values.ts'
import type { Calls } from '../calls/table.ts'
import type { DocNode } from '../doc/node.ts'
import { mapGuids } from '../doc/walk.ts'
import { E_BUSY, E_INVALID, E_READONLY, type LibraryResult, OK } from '../engine.ts'
import type { EngineInstance } from '../instance.ts'
import { extensionsOf, followParent } from '../variables/extensions.ts'
import { shelfOf } from '../variables/shelf.ts'
import { layersOf } from './content.ts'
import { Copies, type Payload, readPayloads } from './copies.ts'
import { kindOfAsset } from './list.ts'

export interface Redirect {
  fromKey: string
  toKey: string
  fromLibraryKey?: string
}

interface Options {
  libraryKey?: string
  keys?: readonly string[]
  asNew?: boolean
  copies?: readonly string[]
  redirects?: readonly Redirect[]
}

const failed = (status: number): LibraryResult => ({ status, assets: [], images: [] })

function importAssets(it: EngineInstance, payloads: readonly unknown[], options: Options): LibraryResult {
  const read = payloadsFrom(it, payloads)
  if (!read || !options.libraryKey) return failed(E_INVALID)
  if (it.readOnly) return failed(E_READONLY)
  if (it.steps.open === 'gesture') return failed(E_BUSY)
  const copies = new Copies(it, options.libraryKey, read, options.asNew)
  const keys = options.keys ?? [...read.keys()]
  // alone it belongs to nobody's history: undoing an insertion leaves the copy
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

function payloadsFrom(it: EngineInstance, payloads: readonly unknown[]): Map<string, Payload> | null {
  try {
    return readPayloads(payloads)
  } catch (error) {
    it.lastError = error instanceof Error ? error.message : String(error)
    return null
  }
}

function updateAssets(it: EngineInstance, payloads: readonly unknown[], options: Options): LibraryResult {
  const read = payloadsFrom(it, payloads)
  if (!read) return failed(E_INVALID)
  if (it.readOnly) return failed(E_READONLY)
  if (it.steps.open === 'gesture') return failed(E_BUSY)
  const libraryKey = options.libraryKey ?? ''
  const copies = new Copies(it, libraryKey, read)
  const only = options.copies && new Set(options.copies)
  const assets: Record<string, unknown>[] = []
  it.steps.run('Update library assets', () => {
    for (const redirect of options.redirects ?? []) {
      const from = redirect.fromLibraryKey ?? libraryKey
      for (const copy of copiesOf(it, redirect.fromKey, from, only)) {
        redirectCopy(it, copies, copy, redirect.toKey)
        assets.push({ key: redirect.toKey, libraryKey, updated: true })
      }
    }
    for (const key of options.keys ?? [...read.keys()]) {
      const payload = read.get(key)
      if (!payload) continue
      for (const copy of copiesOf(it, key, libraryKey, only)) {
        const updated = !payload.versionHash || copy.rec.version !== payload.versionHash
        if (updated) {
          copies.write(payload, copy)
          it.settle()
          for (const extension of extensionsOf(it.doc, copy)) followParent(it, extension, copy)
        }
        assets.push({ key, libraryKey, updated: true })
      }
    }
  })
  return { status: OK, assets, images: [] }
}

const copiesOf = (it: EngineInstance, key: string, library: string, only: ReadonlySet<string> | undefined) =>
  [...shelfOf(it.doc).copies].filter(
    ({ rec, key: id }) => rec.key === key && rec.sourceLibraryKey === library && (!only || only.has(id)),
  )

/** An asset takes the place of another: everything that used the old one uses the new one. */
function redirectCopy(it: EngineInstance, copies: Copies, copy: DocNode, toKey: string) {
  const target = copies.find(toKey)
  if (target && target !== copy) {
    repoint(it, copy, target)
    return
  }
  const payload = copies.payloads.get(toKey)
  if (!payload) return
  // the old layers, modes, variables and properties keep their identity, so that changes and choices survive
  copies.write(payload, copy, sameParts(copy, payload))
  it.steps.write!.set(copy, { key: toKey, sourceLibraryKey: copies.libraryKey })
}

/** A payload's parts by the ids that parts of the same name have here. */
function sameParts(copy: DocNode, payload: Payload): Map<string, GUID> {
  const found = new Map<string, GUID>()
  const childrenOf = (parent: NodeChange) =>
    payload.layers.filter(
      (each) => each.parentIndex && guidKey(each.parentIndex.guid) === guidKey(parent.guid!),
    )
  const visit = (theirs: NodeChange, own: DocNode) => {
    found.set(guidKey(theirs.guid!), own.guid)
    match(theirs.variableSetModes, own.rec.variableSetModes, found)
    match(theirs.componentPropDefs, own.rec.componentPropDefs, found)
    const free = [...own.nodes]
    for (const child of childrenOf(theirs)) {
      const at = free.findIndex(({ rec }) => rec.name === child.name && rec.type === child.type)
      if (at >= 0) visit(child, free.splice(at, 1)[0]!)
    }
  }
  visit(payload.root, copy)
  return found
}

function match(
  theirs: readonly { id?: GUID; name?: string }[] | undefined,
  own: readonly { id?: GUID; name?: string }[] | undefined,
  found: Map<string, GUID>,
) {
  for (const part of theirs ?? []) {
    const same = own?.find(({ name }) => name === part.name)
    if (part.id && same?.id) found.set(guidKey(part.id), same.id)
  }
}

/** Everything that names an asset or a layer in it names another's from now on; the first one goes. */
function repoint(it: EngineInstance, from: DocNode, to: DocNode) {
  const write = it.steps.write!
  const shelf = shelfOf(it.doc)
  const guids = new Map<string, GUID>()
  const visit = (old: DocNode, own: DocNode) => {
    guids.set(old.key, own.guid)
    const free = [...own.nodes]
    for (const child of old.nodes) {
      const at = free.findIndex(({ rec }) => rec.name === child.rec.name && rec.type === child.rec.type)
      if (at >= 0) visit(child, free.splice(at, 1)[0]!)
    }
  }
  visit(from, to)
  const ids = new Map(guids)
  match(from.rec.variableSetModes, to.rec.variableSetModes, ids)
  match(from.rec.componentPropDefs, to.rec.componentPropDefs, ids)
  for (const layer of layersOf(from)) {
    const key = idText(layer.rec.layerKey)
    const own = guids.get(layer.key)
    const target = own && it.doc.node(own)
    if (key && target) ids.set(key, parseGuid(idText(target.rec.layerKey) ?? target.key))
  }
  const inside = new Set(layersOf(from))
  for (const id of guids.keys())
    for (const user of [...shelf.users(id)]) {
      if (inside.has(user)) continue
      const { guid, parentIndex, ...rec } = mapGuids(user.rec, ids)
      write.set(user, rec)
    }
  write.remove(from)
}

export const updateCalls: Calls = {
  importAssets: (it, payloads, options) => importAssets(it, payloads, options as Options),
  updateAssets: (it, payloads, options) => updateAssets(it, payloads, options as Options),
  applyLibraryUpdate: (it, payloads, options) => updateAssets(it, payloads, options as Options),
}
