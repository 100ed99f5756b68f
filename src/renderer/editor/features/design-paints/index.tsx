import { SelectionColorsSection } from '../../panel/colors/SelectionColorsSection.tsx'
import { EffectsSection } from '../../panel/effects/EffectsSection.tsx'
import { LayoutGuideSection } from '../../panel/guides/LayoutGuideSection.tsx'
import { PageModeButton, PageModeRows } from '../../panel/modes/modes.tsx'
import { PaintPicker } from '../../panel/paints/PaintPicker.tsx'
import { FillSection } from '../../panel/paints/PaintsSection.tsx'
import { StrokeSection } from '../../panel/strokes/StrokeSection.tsx'
import { LocalStylesSection } from '../../panel/styles/LocalStylesSection.tsx'
import { TypographySection } from '../../panel/type/TypographySection.tsx'
import { TextVariableButton } from '../../panel/variables/TextVariableButton.tsx'
import { TransformSection } from '../../panel/vectors/TransformSection.tsx'
import { VectorEditPanel } from '../../panel/vectors/VectorEditPanel.tsx'
import type { Feature } from '../../registry.ts'

/** What layers are painted with: their colours, strokes, effects, type and guides. */
export const feature: Feature = {
  panel: {
    fill: FillSection,
    stroke: StrokeSection,
    effects: EffectsSection,
    'selection-colors': SelectionColorsSection,
    'layout-guide': LayoutGuideSection,
    typography: TypographySection,
    transform: TransformSection,
    'vector-edit': VectorEditPanel,
    'page.mode-button': PageModeButton,
    'page.mode-rows': PageModeRows,
    'page.styles': LocalStylesSection,
    'header.text-variable': TextVariableButton,
    picker: PaintPicker,
  },
}
