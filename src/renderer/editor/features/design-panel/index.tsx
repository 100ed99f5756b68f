/*
 * Registers the right panel, the grid track editor, the components that fill the panel's named
 * slots, and two commands on the selected layers. `RightPanel` takes the 'right.design' place,
 * while the `panel` entries are keyed by slot name, so a renamed key no longer matches a lookup
 * under the old one. Attaching to an editor starts the panel's warm-up and the row selection, and
 * gives back one function that ends both. The commands keep no state here: they read the selection
 * anew at each call.
 */
import { isIdInsideInstance } from '../../../../shared/document/layer-kinds.ts'
import type { EditorController } from '../../controller/controller.ts'
import { SelectionColorsSection } from '../../panel/colors/SelectionColorsSection.tsx'
import { InstanceTextProperty } from '../../panel/components/BindButton.tsx'
import { ComponentHeaderSection } from '../../panel/components/ComponentHeaderSection.tsx'
import { InstanceHeader } from '../../panel/components/InstanceHeader.tsx'
import { EffectsSection } from '../../panel/effects/EffectsSection.tsx'
import { LayoutGuideSection } from '../../panel/guides/LayoutGuideSection.tsx'
import { commonComponentContext } from '../../panel/header/component-context.ts'
import { isMultiEdited, setMultiEdit } from '../../panel/header/multi-edit.ts'
import { childIds } from '../../panel/hooks.ts'
import { GridTrackEditor } from '../../panel/layout/GridTrackEditor.tsx'
import { canResizeToFit, resizeFramesToFit } from '../../panel/layout/spacing.ts'
import { idsOf } from '../../panel/mixed.ts'
import { PageModeButton, PageModeRows } from '../../panel/modes/VariableModes.tsx'
import { PaintPicker } from '../../panel/paints/PaintPicker.tsx'
import { FillSection } from '../../panel/paints/PaintsSection.tsx'
import { warmUpPanelRendering } from '../../panel/prerender.tsx'
import { StrokeSection } from '../../panel/strokes/StrokeSection.tsx'
import { LocalStylesSection } from '../../panel/styles/LocalStylesSection.tsx'
import { TypographySection } from '../../panel/type/TypographySection.tsx'
import { TextVariableButton } from '../../panel/variables/TextVariableButton.tsx'
import { TransformModifiersSection } from '../../panel/vectors/TransformModifiersSection.tsx'
import { VectorPointsSection } from '../../panel/vectors/VectorPointsSection.tsx'
import type { Feature } from '../../registry.ts'
import { RightPanel } from './RightPanel.tsx'
import { attachRowSelection } from './selected-properties.ts'

/**
 * Null if the selection has no component set in common, which turns the multi-edit command off.
 */
const componentSetOfSelection = (ed: EditorController) => commonComponentContext(ed, ed.selectedNodes()).set

/** The right panel of the design, draw and motion modes. Its sections are in the folder `panel`. */
export const feature: Feature = {
  places: { 'right.design': RightPanel, 'over.grid-tracks': GridTrackEditor },
  panel: {
    fill: FillSection,
    stroke: StrokeSection,
    effects: EffectsSection,
    'selection-colors': SelectionColorsSection,
    'layout-guide': LayoutGuideSection,
    typography: TypographySection,
    transform: TransformModifiersSection,
    'vector-edit': VectorPointsSection,
    picker: PaintPicker,
    'page.mode-button': PageModeButton,
    'page.mode-rows': PageModeRows,
    'page.styles': LocalStylesSection,
    'header.text-variable': TextVariableButton,
    'header.instance': InstanceHeader,
    'header.component': ComponentHeaderSection,
    'instance-text': InstanceTextProperty,
  },
  attach(ed) {
    // Both calls return a function that ends what they started. Whatever is added here must do so
    // too, since the cleanup calls every entry.
    const ends = [warmUpPanelRendering(ed), attachRowSelection(ed)]
    return () => {
      for (const end of ends) end()
    }
  },
  commands: [
    {
      id: 'object.multi-edit-variants',
      label: 'Multi-edit variants',
      enabled: (ed) => componentSetOfSelection(ed) !== null,
      checked: (ed) => isMultiEdited(ed, componentSetOfSelection(ed)),
      // Toggles: a set that is being multi-edited leaves that state, another one enters it. The
      // set is looked up again and checked, so that running without one does nothing.
      run(ed) {
        const set = componentSetOfSelection(ed)
        if (set) setMultiEdit(ed, set, !isMultiEdited(ed, set))
      },
    },
    {
      id: 'object.resize-to-fit',
      label: 'Resize to fit',
      agents: 'write',
      // One suitable layer is enough: it can be resized to fit, isn't inside an instance and has
      // children. With an empty frame and a frame with two children selected, the second enables
      // the command.
      enabled: (ed) =>
        ed
          .selectedNodes()
          .some(
            (node) =>
              canResizeToFit(node) && !isIdInsideInstance(node.guid) && childIds(ed, node.guid).length > 0,
          ),
      // Passes the ids of the whole selection, including layers that didn't meet the condition
      // above.
      run: (ed) => resizeFramesToFit(ed, idsOf(ed.selectedNodes())),
    },
  ],
}
