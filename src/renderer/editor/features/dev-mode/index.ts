/*
 * Registers Dev Mode with the editor: its panels, canvas overlays, windows, tools and commands.
 * The commands select the annotation tools, show or hide annotations, and set or remove the status
 * of the selected designs. Whether annotations are visible is decided in one function, which the
 * commands share with the code for editor modes, so that menu and canvas agree.
 */
import { TOOLS } from '../../../../shared/design/tools.ts'
import type { EditorCommand } from '../../commands/index.ts'
import { selectedLayersForStatus } from '../../commands/status-targets.ts'
import { ENGINE_TOOL } from '../../commands/tool-ids.ts'
import type { EditorController } from '../../controller/controller.ts'
import { applyModeToEngine, provideForModes } from '../../controller/modes.ts'
import type { Feature } from '../../registry.ts'
import { attachDevMode } from './attach.ts'
import { HoverDistances } from './HoverDistances.tsx'
import { DevRightPanel } from './inspect/DevRightPanel.tsx'
import { DevLeftPanel } from './left/DevLeftPanel.tsx'
import { AnnotationEditors } from './notes/AnnotationEditors.tsx'
import { DevStatusButton } from './review/DevStatusButton.tsx'
import { commonStatusOf, setStatusAndSaveVersion } from './review/design-status.ts'
import { FocusBar } from './review/FocusBar.tsx'
import { ReadyForDev } from './review/ReadyForDev.tsx'
import { designStatusOf } from './review/StatusMenu.tsx'
import { canAnnotate, closeFocusView } from './state.ts'
import { ConnectAndPlaygroundWindows, StatusWindows } from './windows.tsx'

declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    /** Whether annotations and measurements are shown on the canvas. By default, they are only shown in Dev Mode. */
    notesShown?: boolean
  }
}

const areAnnotationsShown = (ed: EditorController) => {
  const { notesShown, mode } = ed.ui.get()
  // An explicit choice wins over the mode, including false: annotations that the user hid stay
  // hidden in Dev Mode. Only while nothing was chosen does the mode decide.
  return notesShown ?? mode === 'dev'
}
// Runs when this module is imported and hands the functions to the modes module, which therefore
// doesn't need to import this feature.
provideForModes({ closeFocus: closeFocusView, annotationsShown: areAnnotationsShown })

/**
 * Creates the command that selects the annotation or measurement tool. If annotations are hidden, the command also
 * shows them, so that users see the annotations and measurements they add.
 */
const createAnnotationToolCommand = (id: 'annotation' | 'measurement'): EditorCommand => ({
  id: `tool.${id}`,
  label: TOOLS[id].label,
  enabled: canAnnotate,
  run(ed) {
    // Already visible annotations are left alone, so that `notesShown` stays unset and visibility
    // goes on following the mode.
    if (!areAnnotationsShown(ed)) showAnnotations(ed, true)
    ed.setTool(ENGINE_TOOL[id])
    ed.focusCanvas()
  },
})

function showAnnotations(ed: EditorController, shown: boolean) {
  // The state has to be set before the mode is applied, because `areAnnotationsShown` reads it
  // from there.
  ed.ui.set({ notesShown: shown })
  applyModeToEngine(ed)
}

const canMarkSelection = (ed: EditorController) => canAnnotate(ed) && selectedLayersForStatus(ed).length > 0
const isSelectionReadyForDev = (ed: EditorController) =>
  commonStatusOf(ed, selectedLayersForStatus(ed)) === 'BUILD'

const commands: readonly EditorCommand[] = [
  createAnnotationToolCommand('annotation'),
  createAnnotationToolCommand('measurement'),
  {
    id: 'view.annotations',
    label: 'Annotations',
    checked: areAnnotationsShown,
    // Stores the opposite of what is visible now, not of `notesShown`, which may be unset. In Dev
    // Mode the first use therefore stores false.
    run: (ed) => showAnnotations(ed, !areAnnotationsShown(ed)),
  },
  {
    id: 'object.mark-ready-for-dev',
    label: 'Mark as ready for dev',
    enabled: canMarkSelection,
    checked: (ed) => canMarkSelection(ed) && isSelectionReadyForDev(ed),
    // Works as a toggle. If the common status is already 'BUILD', it is removed. Otherwise, also
    // when the designs differ, all of them are set to 'BUILD'.
    run: (ed) =>
      setStatusAndSaveVersion(ed, selectedLayersForStatus(ed), isSelectionReadyForDev(ed) ? null : 'BUILD'),
  },
  {
    id: 'object.remove-dev-status',
    label: 'Remove status',
    // One design with a status is enough, although the command then clears the status of the whole
    // selection.
    enabled: (ed) =>
      canMarkSelection(ed) && selectedLayersForStatus(ed).some((id) => designStatusOf(ed, id).workflow),
    run: (ed) => setStatusAndSaveVersion(ed, selectedLayersForStatus(ed), null),
  },
]

/**
 * Dev Mode: the editor for developers, in which they can inspect everything without accidentally changing the design.
 */
export const feature: Feature = {
  // The tools are imported only when they are asked for, which keeps them out of the initial load.
  tools: async () => (await import('./tools.ts')).tools,
  places: {
    'left.dev': DevLeftPanel,
    'right.dev': DevRightPanel,
    'canvas.dev-measurements': HoverDistances,
    'view.focus-bar': FocusBar,
    'view.ready-for-dev': ReadyForDev,
    'over.dev-status': StatusWindows,
    'over.annotations': AnnotationEditors,
    'over.code-connect': ConnectAndPlaygroundWindows,
  },
  panel: { 'header.status': DevStatusButton },
  commands,
  attach: attachDevMode,
}
