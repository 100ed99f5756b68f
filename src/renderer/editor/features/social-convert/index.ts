import type { EditorController } from '../../controller/controller.ts'
import type { Feature } from '../../registry.ts'
import { applyPendingConversion, canConvertToSocial } from '../../social/convert.ts'
import { ConvertDialog } from './ConvertDialog.tsx'

/**
 * Opens the conversion dialog if the user chose the conversion in the file browser. It can't be done there, because the
 * file's content isn't available.
 */
function openConvertDialogIfRequested(ed: EditorController): void {
  if (ed.source.uiState?.socialConvertOpen !== true) return
  ed.source.setUiState?.({ socialConvertOpen: false })
  if (canConvertToSocial(ed)) ed.ui.set({ socialConvertDialog: true })
}

/**
 * Converts design files into files for social media. Frames with the size of a platform's format become posts on a
 * board.
 */
export const feature: Feature = {
  places: { 'over.social-convert': ConvertDialog },
  commands: [
    {
      id: 'file.convert-to-social',
      label: 'Convert to Social file…',
      enabled: canConvertToSocial,
      run: (ed) => ed.ui.set({ socialConvertDialog: true }),
    },
  ],
  attach: (ed) => {
    openConvertDialogIfRequested(ed)
    applyPendingConversion(ed).catch((error) => console.error('editor: the posts were not made', error))
  },
}
