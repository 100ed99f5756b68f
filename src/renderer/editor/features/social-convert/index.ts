import type { EditorController } from '../../controller/controller.ts'
import type { Feature } from '../../registry.ts'
import { applyPendingConversion, canConvertToSocial } from '../../social/convert.ts'
import { ConvertDialog } from './ConvertForm.tsx'

/** Asked for among the files at home, where nobody can look into them. */
function openWhenAsked(ed: EditorController): void {
  if (ed.source.uiState?.socialConvertOpen !== true) return
  ed.source.setUiState?.({ socialConvertOpen: false })
  if (canConvertToSocial(ed)) ed.ui.set({ socialConvertDialog: true })
}

/** A design file's post-sized frames become a board. */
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
    openWhenAsked(ed)
    applyPendingConversion(ed).catch((error) => console.error('editor: the posts were not made', error))
  },
}
