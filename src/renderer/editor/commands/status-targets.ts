import { canHaveStatus } from '../../../shared/document/layer-kinds.ts'
import type { EditorController } from '../controller/controller.ts'
import { allSelectedLayers, firstSelectedLayers, type SelectedLayer } from './selected-layers.ts'

/**
 * Returns the selected layers if all of them can have a development status. Only frames and similar layers can,
 * directly on the page or in a section. Otherwise returns an empty list.
 */
export function selectedLayersForStatus(ed: EditorController): string[] {
  const inPlace = ({ parent }: SelectedLayer) =>
    parent === ed.store.page || ed.engine.readNode(parent, { fields: [] })?.type === 'SECTION'
  const canBeMarked = (layer: SelectedLayer) => canHaveStatus(layer.type) && inPlace(layer)
  // Check the first layers before reading all of them: most large selections contain one without a status there.
  if (!firstSelectedLayers(ed).every(canBeMarked)) return []
  const layers = allSelectedLayers(ed)
  return layers.every(canBeMarked) ? layers.map(({ id }) => id) : []
}
