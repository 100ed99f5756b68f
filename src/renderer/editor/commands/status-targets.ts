import { takesStatus } from '../../../shared/document/kinds.ts'
import type { EditorController } from '../controller/controller.ts'
import { type Chosen, chosen } from './chosen.ts'

/**
 * The selected layers when each of them can be marked for development: frames and the like on the page or right
 * inside a section. None when one can't.
 */
export function statusTargets(ed: EditorController): string[] {
  const layers = chosen(ed)
  const inPlace = ({ parent }: Chosen) =>
    parent === ed.store.page || ed.engine.readNode(parent, { fields: [] })?.type === 'SECTION'
  return layers.every((layer) => takesStatus(layer.type) && inPlace(layer)) ? layers.map(({ id }) => id) : []
}
