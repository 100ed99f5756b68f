import { propertyOf } from '../../src/shared/components/properties.ts'
import {
  decodeMessage,
  type EngineMessage,
  guidKey,
  INTERNAL_CANVAS_GUID,
  keysBetween,
  type Message,
  messageToKiwi,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import { idText } from '../../src/shared/variables/values.ts'
import { linksHere } from '../calls/pasted-links.ts'
import { leadInside } from '../components/commands/extract.ts'
import { type Bound, handOver, keepHandedOn, keepValues } from '../components/commands/handover.ts'
import { effectiveKey, mainRecord } from '../components/mains.ts'
import type { Doc } from '../doc/doc.ts'
import { takenFrom } from '../doc/message.ts'
import { isCalled } from '../doc/names.ts'
import { byPosition, type DocNode } from '../doc/node.ts'
import { mapGuids } from '../doc/walk.ts'
import type { EngineInstance } from '../instance.ts'
import { ensureInternal } from '../variables/lists.ts'
import { shelfOf } from '../variables/shelf.ts'
import { layersOf, versionHash } from './content.ts'
import { idFromLibrary } from './keys.ts'
import { ownAssets } from './list.ts'
import {
  goesByName,
  isRedirected,
  libraryKeyOf,
  nodeIds,
  noteRenamed,
  paired,
  type Renamed,
} from './pairs.ts'
import { pasteAssets } from './paste.ts'
import { adopt, isCutAway, isStandIn, standsFor } from './stand-ins.ts'

/** One asset of a library as it arrives. */
export interface Payload {
  key: string
  root: NodeChange
  layers: NodeChange[]
  /** The brushes and layers that it is painted with. */
  painted: NodeChange[]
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
    const painted: NodeChange[] = []
    const around = new Set([guidKey(INTERNAL_CANVAS_GUID)])
    const stubs = new Map<string, NodeChange>()
    for (const change of others) {
      const parent = change.parentIndex && guidKey(change.parentIndex.guid)
      if (parent && inside.has(parent)) {
        inside.add(guidKey(change.guid!))
        layers.push(change)
      } else if (parent && around.has(parent)) {
        around.add(guidKey(change.guid!))
        painted.push(change)
      } else stubs.set(guidKey(change.guid!), change)
    }
    found.set(root.key, {
      key: root.key,
      root,
      layers,
      painted,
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
  /** By the key of their new asset, copies that are about to become it. */
  readonly #redirected = new Map<string, DocNode>()
  #own: Map<string | undefined, DocNode> | null = null
  #standIns: readonly DocNode[] | null = null
  #renamed: Renamed | null = null

  constructor(
    readonly it: EngineInstance,
    readonly libraryKey: string,
    readonly payloads: ReadonlyMap<string, Payload>,
    /** Assets that get another copy, whatever the document has. */
    readonly fresh: ReadonlySet<string> = new Set(),
  ) {
    this.#doc = it.doc
  }

  /** The newest copy of an asset, or the document's own asset of that key. */
  find(key: string, libraryKey = this.libraryKey): DocNode | null {
    const copies = [...shelfOf(this.#doc).copies].filter(
      ({ rec }) => rec.key === key && rec.sourceLibraryKey === libraryKey,
    )
    if (copies.length) return copies.sort(byPosition).at(-1)!
    this.#own ??= new Map(ownAssets(this.#doc).map((node) => [node.rec.key, node]))
    const own = this.#redirected.get(key) ?? this.#own.get(key)
    const isOurs = isCalled(this.#doc.file, libraryKey)
    return own && (isOurs || !(isStandIn(own) || isCutAway(own))) ? own : null
  }

  /** What came with pasted layers while the library lacked it becomes its copy, as old as it is. */
  #adopt({ key, root, versionHash: version }: Payload, library: string): DocNode | null {
    if (isCalled(this.#doc.file, library)) return null
    this.#standIns ??= ownAssets(this.#doc).filter(isStandIn)
    const earlier = this.#standIns.filter((node) => standsFor(node, library, root))
    for (const node of earlier) adopt(this.it.steps.write!, node, library, key)
    // modes are chosen for a collection: a second one would never hear
    const isEnough = (node: DocNode) => root.type?.startsWith('VARIABLE') || node.rec.version === version
    return earlier.find(isEnough) ?? null
  }

  /** Says that a copy will become another asset, before anything is written that may depend on that one. */
  redirect(copy: DocNode, key: string) {
    this.#redirected.set(key, copy)
    this.it.steps.write!.set(copy, { layerKey: undefined, publishID: undefined })
  }

  take(key: string, libraryKey?: string): DocNode | null {
    const known = this.done.get(key)
    if (known) return known.node
    const payload = this.payloads.get(key)
    const held = this.fresh.has(key) ? null : this.find(key, payload?.libraryKey ?? libraryKey)
    if (held) {
      this.done.set(key, { node: held, created: false })
      return held
    }
    if (!payload) return this.#own?.get(key) ?? null
    if (this.#open.has(key)) return null
    this.#open.add(key)
    const adopted = this.fresh.has(key) ? null : this.#adopt(payload, payload.libraryKey ?? this.libraryKey)
    const node = adopted ?? this.write(payload, null)
    this.done.set(key, { node, created: !adopted })
    return node
  }

  /**
   * Writes an asset's content: into new layers, or into those of a copy. Layers keep their keys, so whatever instances
   * changed still finds its layer.
   */
  write(payload: Payload, copy: DocNode | null): DocNode {
    const { it } = this
    const doc = this.#doc
    const renamed = this.#renames()
    const old = copy ? layersOf(copy) : []
    const mains = old.filter(({ type }) => type === 'SYMBOL')
    const keys = mains.map((main) => [...mainRecord(main, doc).keys.keys()])
    const pairs = copy ? paired(payload.layers, copy) : new Map<NodeChange, DocNode>()
    const guids = nodeIds(pairs)
    const library = payload.libraryKey ?? this.libraryKey
    const home = copy?.key ?? `${payload.key} ${payload.versionHash}`
    for (const { guid } of payload.layers) {
      const id = guidKey(guid!)
      if (!guids.has(id)) guids.set(id, idFromLibrary(doc, home, library, id))
    }
    // an asset that didn't come is nothing here: its id may be any other layer's
    for (const [id, stub] of payload.stubs) guids.set(id, this.#target(payload, stub)?.guid ?? doc.newGuid())
    const internal = ensureInternal(it)
    const source = { ...payload.message, pasteFileKey: library }
    pasteAssets(it.steps.write!, payload.painted, source, isCalled(doc.file, library), guids)
    const place = copy?.rec.parentIndex ?? {
      guid: internal.guid,
      position: keysBetween(internal.nodes.at(-1)?.rec.parentIndex?.position ?? '', null, 1)[0]!,
    }
    const taken = takenFrom(doc, payload.message)
    const linked = linksHere(doc, library, (id) => guids.has(id))
    const redirected = !!copy && isRedirected(copy)
    const records = payload.layers.map((layer) => {
      const rec = {
        ...mapGuids({ ...linked(taken(layer)), layerKey: layer.layerKey ?? layer.guid }, guids, renamed),
      }
      const kept = pairs.get(layer)
      if (kept) rec.layerKey = kept.rec.layerKey
      rec.publishID = redirected ? effectiveKey(layer) : undefined
      if (layer === payload.root) {
        rec.parentIndex = place
        rec.sourceLibraryKey = library
        if (copy?.rec.isSoftDeleted) rec.isSoftDeleted = true
      }
      return { rec, kept }
    })
    keepLeft(it, old, records)
    const detached = records.flatMap(({ rec, kept }) => {
      const isDetached = kept?.type === 'INSTANCE' && rec.type !== 'INSTANCE'
      return isDetached ? [{ node: kept, tell: handOver(it, kept) }] : []
    })
    const written = new Set<DocNode>()
    doc.batch(() => {
      for (const { rec } of records) written.add(doc.put(rec))
    })
    const root = doc.node(guids.get(guidKey(payload.root.guid!))!)!
    const lost = old.filter(({ type, parent }) => type === 'SYMBOL' && parent === copy)
    const kept = new Set(lost.flatMap((variant) => (written.has(variant) ? [] : this.#letGo(variant))))
    for (const layer of old.reverse()) if (!written.has(layer) && !kept.has(layer)) doc.drop(layer)
    it.settle()
    for (const [i, main] of mains.entries()) {
      const left = written.has(main) && mainRecord(main, doc).keys
      if (left) leadInside(it, main, new Set(keys[i]!.filter((key) => !left.has(key))))
    }
    for (const { node, tell } of detached) tell(node)
    it.steps.write!.set(root, { version: payload.versionHash ?? versionHash(root) })
    return root
  }

  /** Instances go on showing a variant that the library lacks now. Answers its layers, of which the document takes care. */
  #letGo(variant: DocNode): DocNode[] {
    const layers = layersOf(variant)
    this.it.settle()
    this.it.steps.write!.remove(variant)
    if (this.#doc.node(variant.guid)) this.it.steps.write!.set(variant, { key: undefined })
    return layers
  }

  /** Assets name the layers and properties of others, which redirected copies know under their old ids. */
  #renames(): Renamed {
    if (this.#renamed) return this.#renamed
    this.#renamed = { keys: new Map(), parts: new Map() }
    for (const { key, libraryKey, layers } of this.payloads.values()) {
      const copy = this.fresh.has(key) ? null : this.find(key, libraryKey)
      if (copy && isRedirected(copy)) noteRenamed(layers, paired(layers, copy), this.#renamed)
    }
    return this.#renamed
  }

  /** What a stub means here: an asset, or a variant of one. */
  #target(payload: Payload, stub: NodeChange): DocNode | null {
    const parent = stub.parentIndex && payload.stubs.get(guidKey(stub.parentIndex.guid))
    if (!parent)
      return stub.key ? (this.take(stub.key, stub.sourceLibraryKey) ?? this.#variant(stub.key)) : null
    const set = parent.key ? this.take(parent.key, parent.sourceLibraryKey) : null
    if (!set) return null
    const named = set.nodes.find(({ rec }) => rec.name === stub.name)
    const keyed = set.nodes.find((variant) => libraryKeyOf(variant, set) === effectiveKey(stub))
    // a set that lacks the variant shows its first one
    return (goesByName(set) ? named : (keyed ?? named)) ?? set
  }

  /** What a component is now that got variants since this asset was published. */
  #variant(key: string): DocNode | null {
    const holds = ({ root, layers }: Payload) => layers.some((layer) => layer !== root && layer.key === key)
    const payload = [...this.payloads.values()].find(holds)
    const sets = payload ? [this.take(payload.key)] : [...shelfOf(this.#doc).copies]
    for (const set of sets) {
      const variant = set?.nodes.find(({ rec, type }) => type === 'SYMBOL' && rec.key === key)
      if (variant) return variant
    }
    return null
  }
}

/** Layers that a component lacks now, with what they still go by: it may hand that on to an instance in which they lie. */
function movedAway(old: readonly DocNode[], renewed: readonly Renewed[]): Renewed[] {
  const kept = new Set(renewed.map((each) => each.kept))
  const handedOn = new Set(
    renewed.flatMap(({ rec }) =>
      (rec.componentPropAssignments ?? []).map(({ varValue }) => propertyOf({ variableData: varValue })),
    ),
  )
  return old.flatMap((layer) => {
    const entries = layer.rec.parameterConsumptionMap?.entries
    if (!entries || kept.has(layer)) return []
    const left = entries.filter((each) => handedOn.has(propertyOf(each as never)))
    return [{ rec: { parameterConsumptionMap: { entries: left } }, kept: layer }]
  })
}

interface Renewed {
  rec: Readonly<NodeChange>
  /** The layer that it was until now. */
  kept: DocNode | undefined
}

/** Layers of a component, `old`, that no longer go by a property: instances keep the values they gave it. */
export function keepLeft(it: EngineInstance, old: readonly DocNode[], renewed: readonly Renewed[]) {
  const left = new Map<string, Bound[]>()
  const nested = new Map<string, DocNode[]>()
  for (const { rec, kept } of [...renewed, ...movedAway(old, renewed)]) {
    for (const { defID, varValue } of (rec.type === 'INSTANCE' && kept?.rec.componentPropAssignments) || []) {
      const id = propertyOf({ variableData: varValue })
      const now = rec.componentPropAssignments?.find((each) => idText(each.defID) === idText(defID))
      if (id && propertyOf({ variableData: now?.varValue }) !== id)
        nested.set(id, [...(nested.get(id) ?? []), kept!])
    }
    for (const entry of kept?.rec.parameterConsumptionMap?.entries ?? []) {
      const [id, field] = [propertyOf(entry as never), entry.variableField!]
      const isSame = (each: typeof entry) => each.variableField === field && propertyOf(each as never) === id
      if (id && !rec.parameterConsumptionMap?.entries?.some(isSame))
        left.set(id, [...(left.get(id) ?? []), [kept!, field]])
    }
  }
  for (const [id, bound] of left) keepValues(it, bound, id)
  for (const [id, instances] of nested) keepHandedOn(it, instances, id)
}
