/*
 * Picks out the refs that are frames whose parent is the current page, reading all nodes in one
 * engine call. The yes-or-no check compares lengths, so an empty list passes it.
 */
import { isFrame } from '../../../../../shared/document/layer-kinds.ts'
import type { EditorController } from '../../../controller/controller.ts'

/** Returns the layers that are screens, which means frames directly on the page. */
export function filterTopLevelFrames({ engine, store }: EditorController, refs: readonly string[]): string[] {
  const nodes = engine.readNodes(refs, { fields: ['parentIndex', 'resizeToFit', 'isStateGroup'] })
  const screens = new Set(
    nodes.flatMap((node) => (isFrame(node) && node.parentIndex?.guid === store.page ? node.guid : [])),
  )
  // Filtering `refs` instead of returning the set keeps the caller's order.
  return refs.filter((ref) => screens.has(ref))
}

export const areTopLevelFrames = (ed: EditorController, refs: readonly string[]): boolean =>
  filterTopLevelFrames(ed, refs).length === refs.length
