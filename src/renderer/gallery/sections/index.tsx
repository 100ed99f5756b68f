/*
 * Puts the samples of all component families on one page. A table pairs a heading with a
 * component, and the exported component maps over it, wrapping each in the frame that the gallery
 * context provides.
 */
import type { ComponentType } from 'react'
import { ComponentSamples } from '../context.tsx'
import { AgentSamples } from './Agents.tsx'
import { ButtonSamples } from './Buttons.tsx'
import { ChoiceSamples } from './Choices.tsx'
import { ColorSamples } from './Colors.tsx'
import { FieldSamples } from './Fields.tsx'
import { FileSamples } from './Files.tsx'
import { LayerSamples } from './Layers.tsx'
import { MenuSamples } from './Menus.tsx'
import { NumberInputSamples } from './Numbers.tsx'
import { PanelSamples } from './Panels.tsx'
import { SmallComponentSamples } from './SmallComponents.tsx'
import { TabStripSamples } from './TabStrip.tsx'
import { ToolbarSamples } from './Tools.tsx'

/**
 * Order here is the order on the page. The name is both the heading and the React key, so it must
 * not repeat. Samples is capitalised because JSX would take a lowercase name for an HTML tag.
 */
const COMPONENTS: readonly (readonly [name: string, Samples: ComponentType])[] = [
  ['Buttons', ButtonSamples],
  ['Text fields, tabs', FieldSamples],
  ['Choices, sliders', ChoiceSamples],
  ['Numbers', NumberInputSamples],
  ['Colours, paints', ColorSamples],
  ['Menus, selects', MenuSamples],
  ['Dialogs, popovers', PanelSamples],
  ['Rows, side panels', LayerSamples],
  ['Tool bars', ToolbarSamples],
  ['Files, places', FileSamples],
  ['Tab strip', TabStripSamples],
  ['Small pieces', SmallComponentSamples],
  ['Talking with agents', AgentSamples],
]

/** Shows samples of all components in their different states. */
export const AllComponentSamples = () =>
  COMPONENTS.map(([name, Samples]) => (
    <ComponentSamples key={name} name={name}>
      <Samples />
    </ComponentSamples>
  ))
