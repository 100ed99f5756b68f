/*
 * Adds the brush tool, its settings and two commands that turn the selected layer into a stretch
 * or scatter brush. A new brush is created by the engine, looked up among the listed brushes and
 * then made current through chooseBrush. While attached, attachDrawTools keeps the settings and
 * the current brush in step with the document.
 */
import { TOOLS } from '../../../../shared/design/tools.ts'
import { t } from '../../../../shared/i18n/index.ts'
import { showToast } from '../../../design/index.ts'
import { type EditorCommand, firstSelectedLayers, isEngineCommandEnabled } from '../../commands/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { modeOf } from '../../controller/modes.ts'
import { showRefusal } from '../../controller/refusals.ts'
import { findBrushEntry, listBrushSections } from '../../panel/strokes/brushes.ts'
import type { Feature } from '../../registry.ts'
import { DrawToolSettings } from './DrawToolSettings.tsx'
import { attachDrawTools, chooseBrush } from './draw-tools.ts'

/** Creates a brush from the selected layer, and makes it the current one. */
function createBrushFromSelection(ed: EditorController, type: 'STRETCH' | 'SCATTER'): void {
  // No refs are passed, so the command depends on the selection in the engine.
  const { created, error } = ed.engine.runCommand('CREATE_BRUSH', { type })
  if (error) {
    showRefusal(error)
    return
  }
  // The engine returns only ids, but chooseBrush needs the whole entry, with name and type.
  const entry = findBrushEntry(listBrushSections(ed), created[0] ?? null)
  if (!entry) return
  chooseBrush(ed, entry)
  showToast({ message: t('Brush “{name}” created', { name: entry.name }) })
}

const createBrushCommand = (type: 'STRETCH' | 'SCATTER', label: string): EditorCommand => ({
  id: `object.create-brush.${type.toLowerCase()}`,
  label,
  // Exactly one layer has to be selected. The engine is asked last, after the cheaper conditions
  // have passed.
  enabled: (ed) =>
    modeOf(ed) === 'draw' &&
    firstSelectedLayers(ed).length === 1 &&
    isEngineCommandEnabled(ed, 'CREATE_BRUSH'),
  run: (ed) => createBrushFromSelection(ed, type),
})

export const feature: Feature = {
  places: { 'tool.draw-settings': DrawToolSettings },
  commands: [
    {
      id: 'tool.brush',
      label: TOOLS.brush.label,
      enabled: (ed) => modeOf(ed) === 'draw',
      run(ed) {
        ed.setTool('BRUSH')
        ed.focusCanvas()
      },
    },
    createBrushCommand('STRETCH', 'Stretch brush'),
    createBrushCommand('SCATTER', 'Scatter brush'),
  ],
  attach: attachDrawTools,
}
