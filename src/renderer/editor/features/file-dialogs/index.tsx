/*
 * Registers the commands that open the two file dialogs and renders each dialog while its flag in
 * the UI state is set. The commands set a flag and the dialogs clear it themselves, so a dialog is
 * mounted afresh, with new state, each time it opens. The feature also attaches the listener that
 * redraws the document after a change of colour profile.
 */
import { useUi } from '../../controller/hooks.ts'
import { isViewOnly } from '../../controller/modes.ts'
import type { Feature } from '../../registry.ts'
import { ColorProfileDialog } from './ColorProfileDialog.tsx'
import { redrawOnColorProfileChange } from './color-profile.ts'
import { MoveFileDialog } from './MoveFileDialog.tsx'

/**
 * Merges the flags into the shared UI state's type. They are optional, so an absent flag means
 * closed.
 */
declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    moveFileDialog?: boolean
    colorProfileDialog?: boolean
  }
}

function FileDialogs() {
  const move = useUi((ui) => ui.moveFileDialog)
  const profile = useUi((ui) => ui.colorProfileDialog)
  return (
    <>
      {move && <MoveFileDialog />}
      {profile && <ColorProfileDialog />}
    </>
  )
}

export const feature: Feature = {
  places: { 'over.commands': FileDialogs },
  commands: [
    {
      id: 'file.move',
      label: 'Move to folder…',
      // Moving an organisation's file moves it for all members, so people with view-only access can't do that.
      enabled: (ed) => ed.source.fileOps !== undefined && !(ed.source.fileSpace?.() && isViewOnly(ed)),
      run: (ed) => ed.ui.set({ moveFileDialog: true }),
    },
    {
      id: 'file.color-profile',
      label: 'Color profile…',
      enabled: (ed) => !isViewOnly(ed),
      run: (ed) => ed.ui.set({ colorProfileDialog: true }),
    },
  ],
  attach: redrawOnColorProfileChange,
}
