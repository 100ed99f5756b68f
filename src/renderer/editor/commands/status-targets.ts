import { takesStatus } from '../../../shared/document/kinds.ts'
import type { EditorController } from '../controller/controller.ts'
import { allChosen, type Chosen, chosen } from './chosen.ts'

/**
 * The selected layers when each of them can be marked for development: frames and the like on the page or right
 * inside a section. None when one can't.
 */
export function statusTargets(ed: EditorController): string[] {
  const inPlace = ({ parent }: Chosen) =>
    parent === ed.store.page || ed.engine.readNode(parent, { fields: [] })?.type === 'SECTION'
  const canBeMarked = (layer: Chosen) => takesStatus(layer.type) && inPlace(layer)
  // most large selections hold a layer without a status among the first
  if (!chosen(ed).every(canBeMarked)) return []
  const layers = allChosen(ed)
  return layers.every(canBeMarked) ? layers.map(({ id }) => id) : []
}
