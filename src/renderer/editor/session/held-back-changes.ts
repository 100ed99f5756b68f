import type { Engine } from '../../../../engine/index.ts'
import { isIdInsideInstance } from '../../../shared/document/layer-kinds.ts'
import {
  decodeMessage,
  encodeMessage,
  type GuidText,
  guidKey,
  type NodeChange,
  type ParentIndex,
  parseGuid,
} from '../../../shared/schema/index.ts'

type Tree = Pick<Engine, 'readNodes'>

/** Maximum number of ancestors to follow, in case the tree has a loop. */
const LONGEST_CHAIN = 10_000

/**
 * Holds back parts of other people's changes that would break this editor's layer tree. Examples are moving a layer
 * into itself, and removing a layer that still has children here. This happens because the others don't know this
 * editor's latest changes yet. The store resolves the conflict when it receives those; until then, the layers stay
 * visible and where they are.
 */
export class HeldBackChanges {
  readonly #held = new Map<GuidText, { change: NodeChange; seq: number }>()

  get isEmpty(): boolean {
    return this.#held.size === 0
  }

  clear(): void {
    this.#held.clear()
  }

  /**
   * Removes the parts of another person's change that would break the layer tree, and returns the rest. The removed
   * parts are stored until `releaseValidChanges` can return them.
   */
  holdBackInvalid(tree: Tree, encodedChange: Uint8Array, seq: number): Uint8Array {
    const message = decodeMessage(encodedChange)
    const { nodeChanges = [] } = message
    const placed = nodeChanges.filter(({ phase, parentIndex }) => phase || parentIndex)
    if (placed.length === 0) return encodedChange
    for (const { guid, phase } of placed) {
      const key = guid && guidKey(guid)
      // A newer change of a layer's position replaces the change that is held back. A removal that is held back stays,
      // unless the layer is created or removed again, because a removed layer can't be moved.
      if (key && (phase || !this.#held.get(key)?.change.phase)) this.#held.delete(key)
    }
    const { sound, unsound } = partitionInvalidChanges(tree, nodeChanges)
    if (sound === nodeChanges) return encodedChange
    for (const change of unsound) {
      const key = guidKey(change.guid!)
      if (!this.#held.has(key)) this.#held.set(key, { change, seq })
    }
    return encodeMessage({ ...message, nodeChanges: sound })
  }

  /**
   * Returns the held-back parts that no longer break the tree, encoded as one change, or null if there are none. Parts
   * for which `stillApplies` returns false are dropped, because later changes have overwritten them.
   */
  releaseValidChanges(
    tree: Tree,
    stillApplies: (bytes: Uint8Array, seq: number) => boolean,
  ): Uint8Array | null {
    for (const [key, { change, seq }] of this.#held)
      if (!stillApplies(encodeChanges([change]), seq)) this.#held.delete(key)
    if (this.isEmpty) return null
    const waiting = [...this.#held.values()].map(({ change }) => change)
    const { sound } = partitionInvalidChanges(tree, waiting)
    for (const { guid } of sound) this.#held.delete(guidKey(guid!))
    return sound.length > 0 ? encodeChanges(sound) : null
  }
}

const encodeChanges = (nodeChanges: NodeChange[]) => encodeMessage({ type: 'NODE_CHANGES', nodeChanges })

/**
 * Separates the changes that keep the tree valid from the moves and removals that would break it. If all changes are
 * valid, `sound` is the same array as `changes`.
 */
function partitionInvalidChanges(tree: Tree, changes: NodeChange[]) {
  const stays = findNonEmptyRemovedLayers(tree, changes)
  /**
   * The parent and position of each layer after the valid changes. Null for the root, undefined for a layer that
   * doesn't exist.
   */
  const places = new Map<GuidText, ParentIndex | null | undefined>()
  const placeOf = (key: GuidText) => {
    if (!places.has(key)) {
      const [node] = tree.readNodes([key], { fields: ['parentIndex'], rough: true })
      const { guid, position = '' } = node?.parentIndex ?? {}
      places.set(key, node && (guid ? { guid: parseGuid(guid), position } : null))
    }
    return places.get(key)
  }
  const fits = (key: GuidText, under: ParentIndex) => {
    let at: ParentIndex | null | undefined = under
    for (let steps = 0; at && steps < LONGEST_CHAIN; steps++) {
      const parent = guidKey(at.guid)
      if (parent === key) return false
      at = placeOf(parent)
    }
    // a new layer may be created before its parent
    return at !== undefined || placeOf(key) === undefined
  }

  const unsound: NodeChange[] = []
  let moves: NodeChange[] = []
  const sound = changes.flatMap((change): NodeChange[] => {
    const { guid, phase, parentIndex, ...rest } = change
    const key = guid && guidKey(guid)
    if (!key) return [change]
    if (phase === 'REMOVED') {
      if (stays.has(key)) {
        unsound.push(change)
        return []
      }
      places.set(key, undefined)
      return [change]
    }
    if (!parentIndex || fits(key, parentIndex)) {
      if (parentIndex) places.set(key, parentIndex)
      return [change]
    }
    moves.push({ guid, parentIndex })
    if (phase) return [{ ...change, parentIndex: placeOf(key) ?? undefined }]
    return Object.keys(rest).length > 0 ? [{ guid, ...rest }] : []
  })
  if (unsound.length + moves.length === 0) return { sound: changes, unsound }
  // After each valid move, check the others again, because they may have become valid through it.
  for (let count = -1; count !== moves.length; ) {
    count = moves.length
    moves = moves.filter((move) => {
      const key = guidKey(move.guid!)
      if (!fits(key, move.parentIndex!)) return true
      places.set(key, move.parentIndex!)
      sound.push(move)
      return false
    })
  }
  return { sound, unsound: [...unsound, ...moves] }
}

/** Returns the removed layers that still have children, which the change neither removes nor moves elsewhere. */
function findNonEmptyRemovedLayers(tree: Tree, changes: NodeChange[]): Set<GuidText> {
  const gone = new Set<GuidText>()
  const moved = new Map<GuidText, GuidText>()
  for (const { guid, phase, parentIndex } of changes) {
    if (!guid) continue
    if (phase === 'REMOVED') gone.add(guidKey(guid))
    else if (phase) gone.delete(guidKey(guid))
    if (parentIndex) moved.set(guidKey(guid), guidKey(parentIndex.guid))
  }
  const filled = new Set<GuidText>()
  if (gone.size === 0) return filled
  const rows = tree.readNodes([...gone], { fields: [], childIds: true, rough: true })
  for (let count = -1; count !== filled.size; ) {
    count = filled.size
    for (const { guid, childIds = [] } of rows) {
      const stays = (child: GuidText) =>
        !isIdInsideInstance(child) &&
        (!gone.has(child) || filled.has(child)) &&
        (moved.get(child) ?? guid) === guid
      if (childIds.some(stays)) filled.add(guid)
    }
  }
  return filled
}
