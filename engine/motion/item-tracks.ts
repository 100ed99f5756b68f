import { hasMovedEntries, mapOldToNewEntryIndices } from '../../src/shared/document/index.ts'
import { keyframeFieldToLocation, readKeyframeField } from '../../src/shared/motion/timeline-records.ts'
import type { DocNode } from '../doc/node.ts'
import type { ChangeLog } from '../hooks.ts'
import type { NodeChange } from '../layer.ts'
import type { Write } from '../steps/write.ts'
import { writeMotionFields } from './keyframes.ts'

/**
 * Animation tracks refer to a paint or an effect by its index in the layer's list. The functions here update that index
 * when the list changes.
 */

export const ANIMATED_LISTS = { fillPaints: 'fills', strokePaints: 'strokes', effects: 'effects' } as const
type List = keyof typeof ANIMATED_LISTS

const allTracksIn = (node: DocNode): DocNode[] =>
  node.motion.flatMap((one) => (one.type === 'KEYFRAME_TRACK' ? one : allTracksIn(one)))

/** Updates the tracks of paints and effects that an undo step has reordered. Deletes the tracks of removed ones. */
export function remapListItemTracks(write: Write, changes: ChangeLog) {
  const changed: [DocNode, Partial<NodeChange>][] = []
  changes.forEach(({ created, removed, before }, node) => {
    if (
      !created &&
      !removed &&
      node.motion.length &&
      Object.keys(ANIMATED_LISTS).some((name) => name in before)
    )
      changed.push([node, before])
  })
  for (const [node, before] of changed)
    for (const [name, collection] of Object.entries(ANIMATED_LISTS) as [List, string][]) {
      if (!(name in before)) continue
      const to = mapOldToNewEntryIndices(before[name] ?? [], node.rec[name] ?? [])
      if (!hasMovedEntries(to)) continue
      for (const track of allTracksIn(node)) {
        const field = readKeyframeField(track.rec.keyframeBindingLocation)
        if (field?.type !== 'INDEXED_ITEM' || field.collection !== collection) continue
        const index = to[field.index]
        if (index === null) write.remove(track)
        else if (index !== undefined && index !== field.index)
          writeMotionFields(write, track, {
            keyframeBindingLocation: keyframeFieldToLocation({ ...field, index }),
          })
      }
    }
}
