import type { EditorCommand } from '../../commands/index.ts'
import { some } from '../../commands/index.ts'
import { toPage } from '../../controller/placing.ts'
import type { Feature } from '../../registry.ts'
import { attachClipboard, copyFromMenu, pasteFromMenu } from './controller.ts'

/** Keys go to the page, which raises the event; menus ask for it. */
const copy = (id: string, label: string, cut: boolean): EditorCommand => ({
  id,
  label,
  native: true,
  enabled: some,
  run: (ed) => copyFromMenu(ed, cut),
})

export const feature: Feature = {
  attach: attachClipboard,
  commands: [
    copy('edit.cut', 'Cut', true),
    copy('edit.copy', 'Copy', false),
    { id: 'edit.paste', label: 'Paste', native: true, run: (ed) => pasteFromMenu(ed) },
    {
      id: 'edit.paste-here',
      label: 'Paste here',
      run(ed) {
        const at = ed.ui.get().contextMenu?.canvas
        pasteFromMenu(ed, at ? { mode: 'point', ...toPage(ed, at.x, at.y) } : null)
      },
    },
    {
      id: 'edit.paste-over',
      label: 'Paste over selection',
      enabled: some,
      run: (ed) => pasteFromMenu(ed, { mode: 'over', refs: ed.selection }),
    },
    {
      id: 'edit.paste-to-replace',
      label: 'Paste to replace',
      enabled: some,
      run: (ed) => pasteFromMenu(ed, { mode: 'replace', refs: ed.selection }),
    },
  ],
}
