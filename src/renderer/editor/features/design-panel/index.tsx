import type { EditorController } from '../../controller/controller.ts'
import { RightPanel } from '../../panel/DesignPanel.tsx'
import { componentContext } from '../../panel/header/context.ts'
import { multiEdits, setMultiEdit } from '../../panel/header/multi-edit.ts'
import { GridTrackEditor } from '../../panel/layout/GridTrackEditor.tsx'
import { resizeToFit } from '../../panel/layout/spacing.ts'
import { refsOf } from '../../panel/mixed.ts'
import { rehearsePanel } from '../../panel/rehearsal.tsx'
import type { Feature } from '../../registry.ts'

const setOfSelection = (ed: EditorController) => componentContext(ed, ed.selectedNodes()).set

/** The right panel of the design, draw and motion modes; its sections stand in `panel/`. */
export const feature: Feature = {
  places: { 'right.design': RightPanel, 'over.grid-tracks': GridTrackEditor },
  attach: rehearsePanel,
  commands: [
    {
      id: 'object.multi-edit-variants',
      label: 'Multi-edit variants',
      enabled: (ed) => setOfSelection(ed) !== null,
      checked: (ed) => multiEdits(ed, setOfSelection(ed)),
      run(ed) {
        const set = setOfSelection(ed)
        if (set) setMultiEdit(ed, set, !multiEdits(ed, set))
      },
    },
    {
      id: 'object.resize-to-fit',
      label: 'Resize to fit',
      enabled: (ed) => ed.selectedNodes().some(({ type }) => ['FRAME', 'SECTION', 'SYMBOL'].includes(type)),
      run: (ed) => resizeToFit(ed, refsOf(ed.selectedNodes())),
    },
  ],
}
