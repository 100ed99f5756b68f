import { t } from '../../../../shared/i18n/index.ts'
import { showToast } from '../../../design/index.ts'
import { clipboardOf } from '../../clipboard/clipboard-state.ts'
import {
  activeNonLayerSelection,
  canDrawLayers,
  createEngineCommand,
  deleteNonLayerSelection,
  firstSelectedLayers,
  hasSelection,
  isDeleteDisabled,
  isEngineCommandEnabled,
  onLayersChosen,
  protectSelectedLayers,
  runEngineCommand,
} from '../../commands/index.ts'
import type { EditorCommand } from '../../commands/types.ts'
import type { EditorController } from '../../controller/controller.ts'
import { layerAndAncestors } from '../../controller/geometry.ts'
import { isExportAllowed } from '../../controller/permissions.ts'
import { createSharedLayerLink, fileKeyOf } from '../../links/follow-link.ts'
import { undoLimitOf } from '../../session/undo-limit.ts'
import { copyProperties, pasteProperties } from './copy-properties.ts'

/**
 * Runs undo or redo. If the user has just added content that is still loading, waits for it first. The next paste then
 * waits as well, so that everything happens in the order of the key presses.
 */
function runUndoOrRedo(ed: EditorController, run: () => void, isRedo = false): void {
  const waiting = ed.pendingContent.undoOrRedoWhenReady(() => ed.engine.destroyed || run(), isRedo)
  if (waiting) clipboardOf(ed).lastPaste = waiting
}

const undoCommand: EditorCommand = {
  id: 'edit.undo',
  label: 'Undo',
  enabled: (ed) => ed.store.undo.canUndo || ed.pendingContent.mayUndoPending || undoLimitOf(ed).tell !== null,
  run: (ed) =>
    runUndoOrRedo(ed, () => {
      if (ed.store.undo.canUndo) ed.engine.undo()
      else undoLimitOf(ed).tell?.()
    }),
}
const redoCommand: EditorCommand = {
  id: 'edit.redo',
  label: 'Redo',
  enabled: (ed) => ed.store.undo.canRedo || ed.pendingContent.mayUndoPending,
  run: (ed) => runUndoOrRedo(ed, () => void ed.engine.redo(), true),
}

const isSingleSelection = (ed: EditorController) => ed.store.selection.refs.length === 1

/** Copies a link to the first selected layer to the clipboard. */
async function copySelectionLink(ed: EditorController): Promise<void> {
  const [ref] = ed.selection
  const link = ref && createSharedLayerLink(ed, ref)
  if (!link) return
  try {
    await navigator.clipboard.writeText(link)
    showToast({ message: t('Link copied to clipboard') })
  } catch {
    showToast({ kind: 'error', message: t('Couldn’t copy the link') })
  }
}

/**
 * Whether a layer is inside a slot of an instance. Such layers can be duplicated, unlike all others inside instances.
 */
function isInSlot(ed: EditorController, id: string): boolean {
  const [, ...around] = layerAndAncestors(ed, id)
  return around.find(({ isSlot, type }) => isSlot || type === 'INSTANCE')?.isSlot === true
}

/** The commands of the Edit menu, except for cut, copy and paste, which are in `features/clipboard`. */
export const editCommands: readonly EditorCommand[] = [
  undoCommand,
  redoCommand,
  {
    id: 'edit.copy-link',
    label: 'Copy link to selection',
    enabled: (ed) => hasSelection(ed) && fileKeyOf(ed) !== null,
    run: (ed) => void copySelectionLink(ed),
  },
  {
    id: 'edit.copy-properties',
    label: 'Copy properties',
    enabled: (ed) => isSingleSelection(ed) && isExportAllowed(ed),
    run: copyProperties,
  },
  {
    id: 'edit.paste-properties',
    label: 'Paste properties',
    enabled: (ed) => hasSelection(ed) && canDrawLayers(ed),
    run: (ed) => void pasteProperties(ed),
  },
  createEngineCommand('edit.duplicate', 'Duplicate', 'DUPLICATE', {
    when: (ed) => firstSelectedLayers(ed).some(({ id, derived }) => !derived || isInSlot(ed, id)),
  }),
  {
    id: 'edit.delete',
    label: 'Delete',
    agents: 'write',
    enabled: (ed) =>
      activeNonLayerSelection(ed)?.canDelete() ??
      (!isDeleteDisabled(ed) && isEngineCommandEnabled(ed, 'DELETE')),
    run(ed) {
      if (deleteNonLayerSelection(ed)) return
      const { selection } = ed
      const isDone = runEngineCommand(ed, 'DELETE')
      // if the same layers are still selected, the engine has deleted something else, such as a grid column; protect
      // the layers, so that pressing Delete again doesn't delete them
      if (isDone && !ed.store.isAgentWriting && ed.selection.join() === selection.join())
        protectSelectedLayers(ed)
    },
  },
  {
    id: 'edit.pick-color',
    label: 'Pick color',
    run: (ed) => ed.setTool('EYEDROPPER'),
  },
  createEngineCommand('edit.select-all', 'Select all', 'SELECT_ALL', {
    run(ed) {
      runEngineCommand(ed, 'SELECT_ALL')
      // if all layers were already selected, the selection doesn't change; tell the editor explicitly that the next
      // command is meant for layers
      if (!ed.store.isAgentWriting) onLayersChosen(ed)
    },
  }),
  createEngineCommand('edit.select-none', 'Select none', 'SELECT_NONE'),
  createEngineCommand('edit.select-inverse', 'Select inverse', 'SELECT_INVERSE'),
  createEngineCommand('edit.select-matching', 'Select matching layers', 'SELECT_MATCHING'),
]
