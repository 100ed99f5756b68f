/*
 * Registers the small canvas windows and the commands that open them. A command only sets a flag
 * in the UI state, `CanvasWindows` renders the window for that flag, and the window clears it on
 * closing. The link editor has no command here and checks its own state.
 */
import { useUi } from '../../controller/hooks.ts'
import type { Feature } from '../../registry.ts'
import { AccessibilityDialog } from './AccessibilityDialog.tsx'
import { LinkEditor } from './LinkEditor.tsx'
import { NudgeSettingsWindow } from './NudgeSettingsWindow.tsx'
import { PathfinderOptionsWindow } from './PathfinderOptionsWindow.tsx'
import { ScreenReaderTree } from './ScreenReaderTree.tsx'

/**
 * Adds the flags to the shared state type by declaration merging. They are optional, and a missing
 * flag means that the window is closed.
 */
declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    nudgeDialog?: boolean
    pathfinderDialog?: boolean
    accessibilityDialog?: boolean
  }
}

/**
 * The flags are independent, so several windows can be open together.
 */
function CanvasWindows() {
  const nudge = useUi((ui) => ui.nudgeDialog)
  const pathfinder = useUi((ui) => ui.pathfinderDialog)
  const accessibility = useUi((ui) => ui.accessibilityDialog)
  return (
    <>
      {nudge && <NudgeSettingsWindow />}
      {pathfinder && <PathfinderOptionsWindow />}
      {accessibility && <AccessibilityDialog />}
      <LinkEditor />
    </>
  )
}

export const feature: Feature = {
  places: { 'over.canvas-windows': CanvasWindows, 'canvas.screen-reader': ScreenReaderTree },
  commands: [
    { id: 'prefs.nudge', label: 'Nudge amount…', run: (ed) => ed.ui.set({ nudgeDialog: true }) },
    {
      id: 'prefs.accessibility',
      label: 'Accessibility settings…',
      run: (ed) => ed.ui.set({ accessibilityDialog: true }),
    },
    {
      id: 'vector.pathfinder-options',
      label: 'Pathfinder options…',
      run: (ed) => ed.ui.set({ pathfinderDialog: true }),
    },
  ],
}
