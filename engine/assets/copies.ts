import { BlobPool, rebaseBlobIndices } from '../../src/shared/document/index.ts'
import {
  decodeMessage,
  type EngineMessage,
  type GUID,
  guidKey,
  keysBetween,
  type Message,
  MODEL,
  messageToKiwi,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import { effectiveKey } from '../components/mains.ts'
import type { Doc } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import { mapGuids } from '../doc/walk.ts'
import type { EngineInstance } from '../instance.ts'
import { ensureInternal } from '../variables/lists.ts'
import { shelfOf } from '../variables/shelf.ts'
import { layersOf, versionHash } from './content.ts'
import { kindOfAsset } from './list.ts'

/** One asset of a library as it arrives. */
export interface Payload {
  key: string
  root: NodeChange
  layers: NodeChange[]
  /** Other assets it refers to. */
  stubs: Map<string, NodeChange>
  message: Message
  versionHash?: string
  /** The library it comes from, when that isn't the one that sent it. */
  libraryKey?: string
}

/** Reads payloads in any form callers have them: messages of either form, their bytes, or records with one of those. */
export function readPayloads(payloads: readonly unknown[]): Map<string, Payload> {
  const found = new Map<string, Payload>()
  for (const each of payloads) {
    const record = each as Record<string, unknown>
    const inner = record.bytes ?? record.message ?? each
    const message =
      inner instanceof Uint8Array ? decodeMessage(inner) : asMessage(inner as Message | EngineMessage)
    const [root, ...others] = message.nodeChanges ?? []
    if (!root?.guid || !root.key) continue
    const inside = new Set([guidKey(root.guid)])
    const layers = [root]
    const stubs = new Map<string, NodeChange>()
    for (const change of others) {
      const parent = change.parentIndex && guidKey(change.parentIndex.guid)
      if (parent && inside.has(parent)) {
        inside.add(guidKey(change.guid!))
        layers.push(change)
      } else stubs.set(guidKey(change.guid!), change)
    }
    found.set(root.key, {
      key: root.key,
      root,
      layers,
      stubs,
      message,
      ...(typeof record.versionHash === 'string' && { versionHash: record.versionHash }),
      ...(root.sourceLibraryKey && { libraryKey: root.sourceLibraryKey }),
    })
  }
  return found
}

const asMessage = (message: Message | EngineMessage): Message =>
  typeof message.nodeChanges?.[0]?.guid === 'string'
    ? messageToKiwi(message as EngineMessage)
    : (message as Message)

export interface Imported {
  node: DocNode
  created: boolean
}

/** Brings a library's assets into the document, with what they depend on, or brings copies up to date. */
export class Copies {
  readonly done = new Map<string, Imported>()
  readonly #open = new Set<string>()
  readonly #doc: Doc

  constructor(
    readonly it: EngineInstance,
    readonly libraryKey: string,
    readonly payloads: ReadonlyMap<string, Payload>,
    readonly asNew = false,
  ) {
    this.#doc = it.doc
  }

  /** The copy of an asset, or the document's own asset of that key. */
  find(key: string, libraryKey = this.libraryKey): DocNode | null {
    let own: DocNode | null = null
    for (const copy of shelfOf(this.#doc).copies)
      if (copy.rec.key === key && copy.rec.sourceLibraryKey === libraryKey) return copy
    for (const node of this.#doc.all())
      if (node.rec.key === key && !node.rec.sourceLibraryKey && kindOfAsset(node)) own = node
    return own
  }

  take(key: string): DocNode | null {
    const known = this.done.get(key)
    if (known) return known.node
    const payload = this.payloads.get(key)
    const library = payload?.libraryKey ?? this.libraryKey
    const held = this.asNew ? null : this.find(key, library)
    if (held) {
      this.done.set(key, { node: held, created: false })
      return held
    }
    if (!payload || this.#open.has(key)) return null
    this.#open.add(key)
    const node = this.write(payload, null)
    this.done.set(key, { node, created: true })
    return node
  }

  /**
   * Writes an asset's content: into new layers, or into those of a copy. Layers are told by the library's key for them,
   * so whatever instances changed still finds its layer. `keep` gives layers and parts another identity than the
   * payload's, for an asset that takes another's place.
   */
  write(payload: Payload, copy: DocNode | null, keep: ReadonlyMap<string, GUID> = new Map()): DocNode {
    const { it } = this
    const doc = this.#doc
    const guids = new Map(keep)
    const own = new Map((copy ? layersOf(copy) : []).map((layer) => [effectiveKey(layer.rec), layer]))
    if (copy) guids.set(guidKey(payload.root.guid!), copy.guid)
    for (const layer of payload.layers) {
      const id = guidKey(layer.guid!)
      if (!guids.has(id)) guids.set(id, own.get(keyOf(layer))?.guid ?? doc.newGuid())
    }
    for (const [id, stub] of payload.stubs) {
      const target = this.#target(payload, stub)
      if (target) guids.set(id, target.guid)
    }
    const pool = BlobPool.of((payload.message.blobs ?? []).map(({ bytes }) => bytes ?? new Uint8Array()))
    const internal = ensureInternal(it)
    const place = copy
      ? copy.rec.parentIndex!
      : {
          guid: internal.guid,
          position: keysBetween(internal.nodes.at(-1)?.rec.parentIndex?.position ?? '', null, 1)[0]!,
        }
    const written = new Set<DocNode>()
    doc.batch(() => {
      for (const layer of payload.layers) {
        const rec: Record<string, unknown> = {
          ...mapGuids(
            rebaseBlobIndices(MODEL, layer, (index) => doc.addBlob(pool.get(index) ?? new Uint8Array())),
            guids,
          ),
        }
        for (const field of ['phase', 'clearedFields', 'derivedTextData', 'derivedSymbolData'])
          delete rec[field]
        const root = layer === payload.root
        const kept = own.get(keyOf(layer)) ?? (doc.node(rec.guid as GUID) as DocNode | null)
        rec.layerKey = kept ? layerKeyOf(kept) : (layer.layerKey ?? layer.guid)
        if (root) {
          rec.parentIndex = place
          rec.sourceLibraryKey = payload.libraryKey ?? this.libraryKey
          if (copy?.rec.isSoftDeleted) rec.isSoftDeleted = true
        }
        written.add(doc.put(rec as NodeChange))
      }
    })
    const root = doc.node(guids.get(guidKey(payload.root.guid!))!)!
    if (copy) for (const layer of own.values()) if (!written.has(layer)) doc.drop(layer)
    it.settle()
    it.steps.write!.set(root, { version: payload.versionHash ?? versionHash(root) })
    return root
  }

  /** What a stub means here: an asset, or a layer of one that the library's key names. */
  #target(payload: Payload, stub: NodeChange): DocNode | null {
    const parent = stub.parentIndex && payload.stubs.get(guidKey(stub.parentIndex.guid))
    if (!parent) return stub.key ? this.take(stub.key) : null
    const set = parent.key ? this.take(parent.key) : null
    const key = keyOf(stub)
    return set ? (layersOf(set).find((layer) => effectiveKey(layer.rec) === key) ?? null) : null
  }
}

export const keyOf = ({ layerKey, guid }: NodeChange) => guidKey(layerKey ?? guid!)

const layerKeyOf = ({ rec, guid }: DocNode): GUID => rec.layerKey ?? guid
