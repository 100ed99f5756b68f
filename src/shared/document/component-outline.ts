// Two people's changes can each be valid and still break the document together. For example, one person deletes a
// component while another places an instance of it, or two people move two frames into each other. An outline detects
// such damage without the whole document: it only knows each node's parent and component. This file also repairs
// components, and `tree-repair.ts` repairs the tree.
import {
  DOCUMENT_GUID,
  type GuidText,
  guidKey,
  INTERNAL_CANVAS_GUID,
  type Message,
  MODEL,
  type NodeChange,
  parseGuid,
} from '../schema/index.ts'
import { isInstantiable } from './layer-kinds.ts'
import { NodeTable, toCreation, withoutDerived } from './node-table.ts'
import { mapBlobIndices } from './schema-values.ts'

interface Place {
  parent: GuidText | null
  /** The component of an instance. */
  main: GuidText | null
  /** Whether instances can be created of this node, because it is a component or a component set. */
  isMain: boolean
}

/** The document before a change, and all nodes removed so far. `by` is the index of the change that removed a node. */
export interface RemovedHistory {
  before: NodeTable
  removed: ReadonlyMap<GuidText, { record: NodeChange; by: number }>
}

/** Returns the component that an instance shows, or null for other layers. */
export const mainComponentOf = ({ overriddenSymbolID, symbolData }: NodeChange): GuidText | null => {
  const main = overriddenSymbolID ?? symbolData?.symbolID
  return main ? guidKey(main) : null
}

/**
 * Whether a message creates, moves or removes nodes, changes an instance's component, or changes which nodes are
 * components.
 */
export const mayChangeOutline = ({ nodeChanges = [] }: Message): boolean => nodeChanges.some(changesOutline)

const changesOutline = (change: NodeChange) =>
  change.phase || change.parentIndex || change.type || change.isStateGroup != null || mainComponentOf(change)

/**
 * Returns the components of all instances that a message creates or changes (`shown`). Also returns the nodes that the
 * message removes or turns from components into other layers (`ended`).
 */
export function affectedComponentsIn({ nodeChanges = [] }: Message): {
  shown: GuidText[]
  ended: GuidText[]
} {
  const shown: GuidText[] = []
  const ended: GuidText[] = []
  for (const change of nodeChanges) {
    if (!change.guid) continue
    const main = mainComponentOf(change)
    if (main) shown.push(main)
    if (change.phase === 'REMOVED' || (!change.phase && change.type && !isInstantiable(change)))
      ended.push(guidKey(change.guid))
  }
  return { shown, ended }
}

/**
 * Returns a message that makes sure that instances of the components `componentIds` can still show them, for example by
 * restoring a deleted component. It must follow the last of the document's changes. Returns null if nothing needs to be
 * repaired.
 */
export function createComponentRestoreMessage(
  documentAndChanges: readonly Message[],
  componentIds: ReadonlySet<GuidText>,
): Message | null {
  const outline = new Outline(documentAndChanges)
  const instances = [...outline.places].filter(([, { main }]) => componentIds.has(main!))
  const [start, ...changes] = documentAndChanges
  if (instances.length === 0 || !start) return null
  const suspects = new Set(instances.map(([key]) => key))
  const mending = new ComponentRepair(outline, collectRemovedNodes(start, changes)).createRepairMessage(
    suspects,
  )
  return mending.nodeChanges!.length > 0 ? mending : null
}

/**
 * Returns the document before the last of the `changes`, and all nodes that they removed. `initialDocument` is the
 * document before the first change.
 */
export function collectRemovedNodes(initialDocument: Message, changes: readonly Message[]): RemovedHistory {
  const before = NodeTable.fromMessage(initialDocument)
  const removed = new Map<GuidText, { record: NodeChange; by: number }>()
  for (const [by, message] of changes.entries()) {
    for (const { phase, guid } of message.nodeChanges ?? []) {
      const record = phase === 'REMOVED' && guid && before.get(guid)
      if (record) removed.set(guidKey(guid), { record: withoutDerived(record), by })
    }
    if (by < changes.length - 1) before.apply(message)
  }
  return { before, removed }
}

/** The damage that a change has done to the document. */
export interface OutlineDamage {
  /** Whether two layers are inside each other, or a layer is inside a removed one. */
  isOfTree: boolean
  /** Components that instances show although they were removed or aren't components any more. */
  mains: ReadonlySet<GuidText>
}

/** The parent and the component of every node in a document, including removed nodes. */
export class Outline {
  readonly places = new Map<GuidText, Place>()
  readonly gone = new Map<GuidText, Place>()

  constructor(messages: Iterable<Message>) {
    for (const message of messages) this.apply(message)
  }

  /** Applies a change that is known to be valid. */
  apply(message: Message): void {
    this.#applyChange(message)
  }

  /**
   * Whether the next change may conflict with a deletion, because one of the two authors didn't know of the other's
   * change. `isAuthorBehind` says whether the author of the next change hadn't received all earlier changes. There are
   * two cases:
   * - The change moves a layer that another user has deleted together with its parent.
   * - The change deletes a layer together with its parent, but another user has moved the layer out of this parent.
   */
  mayConflictWithDeletion({ nodeChanges = [] }: Message, isAuthorBehind: boolean): boolean {
    const removed = new Set<GuidText>()
    for (const { guid, phase, parentIndex } of nodeChanges) {
      if (!guid) continue
      if (phase === 'REMOVED') removed.add(guidKey(guid))
      else if (
        !phase &&
        parentIndex &&
        this.gone.has(guidKey(guid)) &&
        !this.gone.has(guidKey(parentIndex.guid))
      )
        return true
    }
    if (!isAuthorBehind || removed.size < 2) return false
    // Deleting a frame with all its contents removes a single subtree. If several subtrees are removed, a layer may
    // have been moved out of the frame.
    const tops = [...removed].filter((key) => !removed.has(this.places.get(key)?.parent ?? ''))
    return tops.length > 1
  }

  /** Applies the next change. Returns what has to be repaired after it, or null if everything is valid. */
  applyAndFindDamage(message: Message): OutlineDamage | null {
    const { moved, lost, placed } = this.#applyChange(message)
    const suspects = new Set(placed)
    if (lost.size > 0) {
      for (const [key, { parent, main }] of this.places)
        if (lost.has(parent!) || lost.has(main!)) suspects.add(key)
    }
    // A parent that isn't known here was usually deleted long ago. But if its id belongs to the author of this message,
    // the message that creates the parent may still arrive.
    for (const key of placed) {
      const { parent } = this.places.get(key)!
      const isKnown = parent === null || this.places.has(parent) || this.gone.has(parent)
      if (!isKnown && parseGuid(parent).sessionID !== message.sessionID)
        this.gone.set(parent, { ...outlineEntryOf({}), parent: DOCUMENT })
    }
    let isOfTree = false
    const mains = new Set<GuidText>()
    for (const key of suspects) {
      const { parent, main } = this.places.get(key)!
      isOfTree ||= this.gone.has(parent!) || (moved.has(key) && this.#isOwnAncestor(key))
      if (this.gone.has(main!) || this.places.get(main!)?.isMain === false) mains.add(main!)
    }
    return isOfTree || mains.size > 0 ? { isOfTree, mains } : null
  }

  /**
   * Applies the changes that repaired this damage. Components that couldn't be restored, because they were deleted too
   * long ago, aren't reported again.
   */
  applyRepairs({ mains }: OutlineDamage, messages: readonly Message[]): void {
    for (const message of messages) this.apply(message)
    for (const main of mains) this.gone.delete(main)
  }

  /**
   * Applies a change. Returns the affected nodes in three sets:
   * - `moved`: nodes that the change moved
   * - `lost`: nodes that were removed or stopped being components
   * - `placed`: nodes that were created or got a new parent or component
   */
  #applyChange({ nodeChanges = [] }: Message) {
    const moved = new Set<GuidText>()
    const lost = new Set<GuidText>()
    const placed = new Set<GuidText>()
    for (const change of nodeChanges) {
      if (!change.guid) continue
      const key = guidKey(change.guid)
      const old = this.places.get(key)
      const { phase, parentIndex } = change
      const main = mainComponentOf(change)
      if (old && (phase || parentIndex)) moved.add(key)
      if (phase === 'REMOVED') {
        placed.delete(key)
        if (!old) continue
        lost.add(key)
        this.places.delete(key)
        this.gone.set(key, old)
      } else if (phase === 'CREATED') {
        this.setNode(key, outlineEntryOf(change))
        placed.add(key)
      } else if (old && changesOutline(change)) {
        this.setNode(key, {
          ...old,
          ...(parentIndex && { parent: guidKey(parentIndex.guid) }),
          ...(main && { main }),
          isMain: isInstantiable(change) || (old.isMain && !change.type),
        })
        if (parentIndex || main) placed.add(key)
      }
      if (old?.isMain && !this.places.get(key)?.isMain) lost.add(key)
    }
    return { moved, lost, placed }
  }

  setNode(key: GuidText, place: Place) {
    this.places.set(key, place)
    this.gone.delete(key)
  }

  #isOwnAncestor(key: GuidText): boolean {
    const way = new Set<GuidText>()
    for (let at = this.places.get(key)?.parent; at && !way.has(at); at = this.places.get(at)?.parent) {
      if (at === key) return true
      way.add(at)
    }
    return false
  }
}

const outlineEntryOf = (record: NodeChange): Place => ({
  parent: record.parentIndex ? guidKey(record.parentIndex.guid) : null,
  main: mainComponentOf(record),
  isMain: isInstantiable(record),
})

const DOCUMENT = guidKey(DOCUMENT_GUID)
const INTERNAL = guidKey(INTERNAL_CANVAS_GUID)

/** Makes instances keep their components, and collects the changes that all clients need for that. */
class ComponentRepair {
  readonly #restored = new Map<GuidText, NodeChange>()
  readonly #mains = new Set<GuidText>()

  constructor(
    readonly outline: Outline,
    readonly past: RemovedHistory,
  ) {}

  createRepairMessage(nodesToCheck: Set<GuidText>): Message {
    const { places, gone } = this.outline
    // the loop also checks nodes that are restored in the meantime, because they are added to the set
    for (const key of nodesToCheck) {
      const { parent, main } = places.get(key)!
      // a restored component that stays in its former parent also needs that parent
      const around = this.#restored.has(key) && gone.has(parent!) && this.past.removed.get(parent!)
      if (around) this.#restoreNode(parent!, around.record, nodesToCheck)
      if (gone.has(main!)) this.#restoreComponent(main!, nodesToCheck)
      if (places.get(main!)?.isMain === false) this.#turnIntoComponent(main!)
    }
    return this.#message()
  }

  /**
   * Restores a deleted component that a user has placed. It is put on a hidden page, like every component that is
   * deleted while it has instances.
   */
  #restoreComponent(main: GuidText, suspects: Set<GuidText>) {
    const { removed } = this.past
    const found = removed.get(main)
    if (!found) return void this.outline.gone.delete(main)
    /** Returns a node and those of its ancestors that the same change deleted, innermost first. */
    const wayUp = (record: NodeChange) => {
      const way = new Set([record])
      for (let at = record; at.parentIndex; ) {
        const up = removed.get(guidKey(at.parentIndex.guid))
        if (up?.by !== found.by || way.has(up.record)) break
        way.add((at = up.record))
      }
      return way
    }
    const top = [...wayUp(found.record)].findLast(isInstantiable) ?? found.record
    for (const [key, { record, by }] of removed) {
      if (by !== found.by || !wayUp(record).has(top)) continue
      const hidden = record === top && this.outline.places.has(INTERNAL)
      const parentIndex = { guid: INTERNAL_CANVAS_GUID, position: record.parentIndex?.position ?? '' }
      this.#restoreNode(key, hidden ? { ...record, parentIndex, isSoftDeleted: true } : record, suspects)
    }
  }

  #restoreNode(key: GuidText, record: NodeChange, suspects: Set<GuidText>) {
    this.#restored.set(key, record)
    this.outline.setNode(key, outlineEntryOf(record))
    suspects.add(key)
  }

  /** Turns a frame back into a component, since it still has instances. */
  #turnIntoComponent(main: GuidText) {
    this.outline.places.get(main)!.isMain = true
    this.#mains.add(main)
  }

  #message(): Message {
    const dense = this.past.before.createMessageBlobs()
    const nodeChanges = [...this.#restored.values()].map((record) =>
      toCreation(mapBlobIndices(MODEL, record, dense.index)),
    )
    for (const key of this.#mains) nodeChanges.push({ guid: parseGuid(key), type: 'SYMBOL' })
    return { type: 'NODE_CHANGES', sessionID: 0, ackID: 0, nodeChanges, blobs: dense.blobs }
  }
}
