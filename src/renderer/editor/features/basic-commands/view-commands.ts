import type { CommandName } from '../../../../../engine/index.ts'
import { prefersReducedMotion } from '../../../design/index.ts'
import { createEngineCommand, hasSelection, runEngineCommand } from '../../commands/index.ts'
import type { EditorCommand } from '../../commands/types.ts'
import type { EditorController } from '../../controller/controller.ts'
import { isDividerPage } from '../../controller/page-names.ts'
import { PREFERENCES, preferenceValue, togglePreference } from '../../controller/preferences.ts'
import type { EditorUiState } from '../../controller/ui-state.ts'
import { toViewOptions } from '../../controller/view-options.ts'
import { zoomTo } from '../../controller/zoom.ts'
import { selectAdjacentFrame } from './frames.ts'
import { setViewOptionsWithToast } from './view-options.ts'

type ViewOption = 'pixelGrid' | 'layoutGuides' | 'outlines' | 'outlineHiddenLayers' | 'outlineObjectBounds'

const viewOptionCommand = (id: string, label: string, key: ViewOption): EditorCommand => ({
  id,
  label,
  checked: (ed) => toViewOptions(ed.ui.get())[key] === true,
  run: (ed) => setViewOptionsWithToast(ed, { [key]: toViewOptions(ed.ui.get())[key] !== true }),
  agents: 'view',
})

const toggleCommand = (
  id: string,
  label: string,
  key: 'rulers' | 'uiHidden' | 'uiMinimized' | 'navMinimized' | 'memoryUsage' | 'propertyLabels',
): EditorCommand => ({
  id,
  label,
  checked: (ed) => ed.ui.get()[key] === true,
  run: (ed) => ed.ui.set((ui: EditorUiState) => ({ [key]: !ui[key] })),
  agents: 'view',
})

const zoomCommand = (id: string, label: string, name: CommandName): EditorCommand => ({
  ...createEngineCommand(id, label, name),
  run: (ed) => void runEngineCommand(ed, name, { animate: !prefersReducedMotion() }),
})

const zoomToCommand = (id: string, label: string, factor: number): EditorCommand => ({
  id,
  label,
  run: (ed) => zoomTo(ed, factor),
})

/** Returns the id of the next (1) or previous (-1) page, skipping dividers in the list of pages. */
function adjacentPageId(ed: EditorController, step: 1 | -1): string | undefined {
  const { pages, page } = ed.store
  let at = pages.findIndex(({ guid }) => guid === page) + step
  while (pages[at] && isDividerPage(ed, pages[at])) at += step
  return pages[at]?.guid
}

const pageCommand = (id: string, label: string, step: 1 | -1): EditorCommand => ({
  id,
  label,
  enabled: (ed) => adjacentPageId(ed, step) !== undefined,
  run: (ed) => void ed.engine.setCurrentPage(adjacentPageId(ed, step)!),
})

export const viewCommands: readonly EditorCommand[] = [
  zoomCommand('view.zoom-in', 'Zoom in', 'ZOOM_IN'),
  zoomCommand('view.zoom-out', 'Zoom out', 'ZOOM_OUT'),
  zoomCommand('view.zoom-fit', 'Zoom to fit', 'ZOOM_TO_FIT'),
  { ...zoomCommand('view.zoom-selection', 'Zoom to selection', 'ZOOM_TO_SELECTION'), enabled: hasSelection },
  zoomToCommand('view.zoom-50', 'Zoom to 50%', 0.5),
  zoomToCommand('view.zoom-100', 'Zoom to 100%', 1),
  zoomToCommand('view.zoom-200', 'Zoom to 200%', 2),
  {
    id: 'view.next-frame',
    label: 'Find next frame',
    run: (ed) => selectAdjacentFrame(ed, 1),
  },
  {
    id: 'view.previous-frame',
    label: 'Find previous frame',
    run: (ed) => selectAdjacentFrame(ed, -1),
  },
  pageCommand('view.next-page', 'Next page', 1),
  pageCommand('view.previous-page', 'Previous page', -1),
  viewOptionCommand('view.pixel-grid', 'Pixel grid', 'pixelGrid'),
  viewOptionCommand('view.layout-guides', 'Layout guides', 'layoutGuides'),
  viewOptionCommand('view.outlines', 'Show outlines', 'outlines'),
  viewOptionCommand('view.outline-hidden-layers', 'Include hidden layers', 'outlineHiddenLayers'),
  viewOptionCommand('view.outline-object-bounds', 'Include object bounds', 'outlineObjectBounds'),
  toggleCommand('view.rulers', 'Rulers', 'rulers'),
  toggleCommand('view.memory-usage', 'Memory usage', 'memoryUsage'),
  toggleCommand('view.property-labels', 'Additional labels', 'propertyLabels'),
  toggleCommand('view.toggle-ui', 'Show/Hide UI', 'uiHidden'),
  toggleCommand('view.minimize-ui', 'Minimize UI', 'uiMinimized'),
  toggleCommand('view.minimize-navigation', 'Minimize navigation', 'navMinimized'),
]

/** The commands that switch a preference on or off, one for each preference. */
export const preferenceCommands: readonly EditorCommand[] = PREFERENCES.map(({ id, label, key }) => ({
  id,
  label,
  checked: (ed) => preferenceValue(ed.ui.get(), key),
  run: (ed) => togglePreference(ed, key),
  agents: 'view',
}))
