import { canHaveStatus } from '../../../shared/document/layer-kinds.ts'
import type { EditorController } from '../controller/controller.ts'
import { allSelectedLayers, firstSelectedLayers, type SelectedLayer } from './selected-layers.ts'

/**
 * Returns the ids of the selected layers if all of them can have a development status, or else an empty list. Only
 * frames and similar layers can have one, if they are directly on the page or in a section.
 */
export function selectedLayersForStatus(ed: EditorController): string[] {
  const inPlace = ({ parent }: SelectedLayer) =>
    parent === ed.store.page || ed.engine.readNode(parent, { fields: [] })?.type === 'SECTION'
  const canBeMarked = (layer: SelectedLayer) => canHaveStatus(layer.type) && inPlace(layer)
  // Check the first layers before reading all of them. Most large selections contain a layer that can't have a status,
  // and it is usually among the first.
  if (!firstSelectedLayers(ed).every(canBeMarked)) return []
  const layers = allSelectedLayers(ed)
  return layers.every(canBeMarked) ? layers.map(({ id }) => id) : []
}
