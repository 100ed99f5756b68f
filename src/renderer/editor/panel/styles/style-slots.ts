import type { NodeRecord } from '../../../../../engine/index.ts'
import type { Mixed } from '../../../../shared/design/interaction.ts'
import { STYLE_SLOT, type StyleSlot, styleIdOf } from '../../../../shared/styles/styles.ts'
import { commonValue } from '../mixed.ts'

/**
 * English texts for each kind of style that a layer can have: the section's title, the title of the list of styles, and
 * the message if this list is empty.
 */
export const SLOT_TEXTS: Readonly<Record<StyleSlot, { section: string; list: string; none: string }>> = {
  fill: { section: 'Fill', list: 'Libraries', none: 'No color styles yet' },
  stroke: { section: 'Stroke', list: 'Libraries', none: 'No color styles yet' },
  text: { section: 'Typography', list: 'Text styles', none: 'No text styles yet' },
  effect: { section: 'Effects', list: 'Effect styles', none: 'No effect styles yet' },
  grid: { section: 'Layout guide', list: 'Layout guide styles', none: 'No layout guide styles yet' },
}

/**
 * Returns the id of the style that all layers use in a slot, for example as their fill. MIXED if the layers differ,
 * null if none of them has a style.
 */
export function commonStyleId(nodes: readonly NodeRecord[], slot: StyleSlot): string | Mixed | null {
  const { field } = STYLE_SLOT[slot]
  return commonValue(nodes, (node) => (node[field] ? styleIdOf(node as never, slot) : null))
}
