import type { ComponentType } from 'react'
import { ComponentSamples } from '../context.tsx'
import { AgentSamples } from './Agents.tsx'
import { Buttons } from './Buttons.tsx'
import { Choices } from './Choices.tsx'
import { Colors } from './Colors.tsx'
import { Fields } from './Fields.tsx'
import { Files } from './Files.tsx'
import { Layers } from './Layers.tsx'
import { Menus } from './Menus.tsx'
import { Numbers } from './Numbers.tsx'
import { Panels } from './Panels.tsx'
import { SmallComponents } from './SmallComponents.tsx'
import { TabStrip } from './TabStrip.tsx'
import { Tools } from './Tools.tsx'

const COMPONENTS: readonly (readonly [name: string, Samples: ComponentType])[] = [
  ['Buttons', Buttons],
  ['Text fields, tabs', Fields],
  ['Choices, sliders', Choices],
  ['Numbers', Numbers],
  ['Colours, paints', Colors],
  ['Menus, selects', Menus],
  ['Dialogs, popovers', Panels],
  ['Rows, side panels', Layers],
  ['Tool bars', Tools],
  ['Files, places', Files],
  ['Tab strip', TabStrip],
  ['Small pieces', SmallComponents],
  ['Talking with agents', AgentSamples],
]

/** Shows samples of all components in their different states. */
export const ComponentMatrix = () =>
  COMPONENTS.map(([name, Samples]) => (
    <ComponentSamples key={name} name={name}>
      <Samples />
    </ComponentSamples>
  ))
