/*
 * Registers the clipboard commands and the listener setup behind them as one feature. Commands
 * marked `native` leave their shortcut to the browser's clipboard events, and their `run` serves
 * the menus. The paste variants differ only in the mode that they hand to `pasteFromMenu`: none, a
 * point, or the selected layers to cover or replace.
 */
import type { EditorCommand } from '../../commands/index.ts'
import { canDrawLayers, hasSelection, isDeleteDisabled } from '../../commands/index.ts'
import { canvasToPagePoint } from '../../controller/place-layers.ts'
import type { Feature } from '../../registry.ts'
import { attachClipboard, copyOrCutFromMenu, pasteFromMenu } from './controller.ts'
import { copyAsPng, copyAsSvg, copyAsText } from './copy-as.ts'
import { type CodeFormat, copyAsCode } from './copy-code.ts'

/**
 * Creates the command "Copy" or "Cut". Its shortcut is left to the browser (`native`), which triggers a clipboard
 * event. Menus call `run`.
 */
const copyCommand = (id: string, label: string, cut: boolean): EditorCommand => ({
  id,
  label,
  native: true,
  // Cutting also removes the layers, so it needs a selection that may be deleted, while copying
  // needs just a selection.
  enabled: (ed) => hasSelection(ed) && !(cut && isDeleteDisabled(ed)),
  run: (ed) => copyOrCutFromMenu(ed, cut),
})

/**
 * The format becomes part of the id: `css-all` gives `edit.copy-as-css-all`.
 */
const copyCodeCommand = (format: CodeFormat, label: string): EditorCommand => ({
  id: `edit.copy-as-${format}`,
  label,
  enabled: hasSelection,
  // `void` drops the promise, so the caller doesn't wait for the copy to finish.
  run: (ed) => void copyAsCode(ed, format),
})

export const feature: Feature = {
  attach: attachClipboard,
  commands: [
    copyCommand('edit.cut', 'Cut', true),
    copyCommand('edit.copy', 'Copy', false),
    {
      id: 'edit.copy-as-text',
      label: 'Copy as text',
      enabled: hasSelection,
      run: (ed) => void copyAsText(ed),
    },
    { id: 'edit.copy-as-svg', label: 'Copy as SVG', enabled: hasSelection, run: (ed) => void copyAsSvg(ed) },
    { id: 'edit.copy-as-png', label: 'Copy as PNG', enabled: hasSelection, run: (ed) => void copyAsPng(ed) },
    copyCodeCommand('css', 'Copy as CSS'),
    copyCodeCommand('css-all', 'Copy as CSS (all layers)'),
    copyCodeCommand('ios', 'Copy as iOS code'),
    copyCodeCommand('android', 'Copy as Android code'),
    { id: 'edit.paste', label: 'Paste', native: true, run: (ed) => pasteFromMenu(ed) },
    {
      id: 'edit.paste-here',
      label: 'Paste here',
      enabled: canDrawLayers,
      run(ed) {
        // The menu's position is in canvas coordinates and has to be converted to page
        // coordinates. Without an open context menu there is no point, and null makes this an
        // ordinary paste.
        const at = ed.ui.get().contextMenu?.canvas
        pasteFromMenu(ed, at ? { mode: 'point', ...canvasToPagePoint(ed, at.x, at.y) } : null)
      },
    },
    {
      id: 'edit.paste-over',
      label: 'Paste over selection',
      enabled: (ed) => hasSelection(ed) && canDrawLayers(ed),
      run: (ed) => pasteFromMenu(ed, { mode: 'over', refs: ed.selection }),
    },
    {
      id: 'edit.paste-to-replace',
      label: 'Paste to replace',
      enabled: (ed) => hasSelection(ed) && canDrawLayers(ed),
      // The selection is read when the command runs, not when it is registered.
      run: (ed) => pasteFromMenu(ed, { mode: 'replace', refs: ed.selection }),
    },
  ],
}
