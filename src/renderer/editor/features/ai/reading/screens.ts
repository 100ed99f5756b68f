import { isFrame } from '../../../../../shared/document/layer-kinds.ts'
import type { EditorController } from '../../../controller/controller.ts'

/** Returns the layers that are screens, which means frames directly on the page. */
export function filterScreens({ engine, store }: EditorController, refs: readonly string[]): string[] {
  const nodes = engine.readNodes(refs, { fields: ['parentIndex', 'resizeToFit', 'isStateGroup'] })
  const screens = new Set(
    nodes.flatMap((node) => (isFrame(node) && node.parentIndex?.guid === store.page ? node.guid : [])),
  )
  return refs.filter((ref) => screens.has(ref))
}

export const areScreens = (ed: EditorController, refs: readonly string[]): boolean =>
  filterScreens(ed, refs).length === refs.length
