/*
 * Keeps animation tracks attached to their paint or effect when a step changes the order or length
 * of a layer's lists. The old and new lists are compared to find where each item went; then tracks
 * are given the new index, or removed if their item is gone.
 */
import { sameValue } from '../../src/shared/document/index.ts'
import { fieldOf, locationOf } from '../../src/shared/motion/records.ts'
import type { Effect, Paint } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Notes } from '../hooks.ts'
import type { NodeChange } from '../layer.ts'
import type { Write } from '../steps/write.ts'
import { setMotion } from './keys.ts'

/** Tracks name a paint or an effect by its place in the list: they follow it when it gets another one. */

type Item = Paint | Effect
/**
 * Maps the record's field names to the collection names used in a track's location.
 */
export const LISTS = { fillPaints: 'fills', strokePaints: 'strokes', effects: 'effects' } as const
type List = keyof typeof LISTS

/**
 * Filled in before comparing, so an item that omits `opacity` equals one that has `opacity: 1`.
 */
const USUAL = { type: 'SOLID', visible: true, opacity: 1, blendMode: 'NORMAL' }
const isSame = (a: Item, b: Item) => a === b || sameValue({ ...USUAL, ...a }, { ...USUAL, ...b })

/** Where each item went; null for those that are gone. An item that changed stays where it was. */
export function wentTo(before: readonly Item[], after: readonly Item[]): (number | null)[] {
  // Items that are unchanged in place are settled first, so an identical copy elsewhere can't
  // claim them.
  const to: (number | null)[] = before.map((item, i) => (after[i] && isSame(item, after[i]) ? i : null))
  // Holds the new places not yet taken. Each is given out once, so two old items never share one.
  const free = new Set(after.keys())
  for (const at of to) if (at !== null) free.delete(at)
  const find = (i: number, is: (at: number) => boolean) => {
    if (to[i] !== null) return
    const at = [...free].find(is)
    if (at === undefined) return
    to[i] = at
    free.delete(at)
  }
  for (const [i, item] of before.entries()) find(i, (at) => isSame(item, after[at]!))
  // In a shorter list, an item without an equal counts as gone. Otherwise it was changed, and
  // takes its own place if free. With equal lengths it may take any free place: from [A, B] to [B,
  // changed A], B goes to 0 first, then A gets 1, giving [1, 0].
  if (after.length >= before.length) {
    for (const i of before.keys()) find(i, (at) => at === i)
    for (const i of before.keys()) find(i, () => after.length === before.length)
  }
  return to
}

export const isMoved = (to: readonly (number | null)[]): boolean => to.some((at, i) => at !== i)

const tracksIn = (node: DocNode): DocNode[] =>
  node.motion.flatMap((one) => (one.type === 'KEYFRAME_TRACK' ? one : tracksIn(one)))

/** At the end of a step, on all that it wrote. */
export function followItems(write: Write, written: Notes) {
  // Gathered first, so the walk over the notes is finished before tracks are written or removed.
  const changed: [DocNode, Partial<NodeChange>][] = []
  written.forEach(({ created, removed, before }, node) => {
    if (!created && !removed && node.motion.length && Object.keys(LISTS).some((name) => name in before))
      changed.push([node, before])
  })
  for (const [node, before] of changed)
    for (const [name, collection] of Object.entries(LISTS) as [List, string][]) {
      if (!(name in before)) continue
      const to = wentTo(before[name] ?? [], node.rec[name] ?? [])
      if (!isMoved(to)) continue
      for (const track of tracksIn(node)) {
        const field = fieldOf(track.rec.keyframeBindingLocation)
        if (field?.type !== 'INDEXED_ITEM' || field.collection !== collection) continue
        // The index is undefined if the track pointed past the end of the old list; such a track
        // is left alone.
        const index = to[field.index]
        if (index === null) write.remove(track)
        else if (index !== undefined && index !== field.index)
          setMotion(write, track, { keyframeBindingLocation: locationOf({ ...field, index }) })
      }
    }
}
