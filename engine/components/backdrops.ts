import { idText } from '../../src/shared/variables/values.ts'
import type { DocNode } from '../doc/node.ts'
import { reachBeneath } from '../look/bounds.ts'
import { shelfOf } from '../variables/shelf.ts'
import { expansionOf } from './instances.ts'
import { mainOf, mainRecord } from './mains.ts'

/** How far around an instance something in it may look that shows what lies beneath; 0 for nearly all. */
export function backdropReachIn(instance: DocNode): number {
  const { content } = expansionOf(instance)
  if (!content) return 0
  const { doc, main, levels, assigned, scale } = content
  let reach = main.backdropReach
  const swapIn = (id: string | null) => {
    const other = mainOf(doc, id)
    if (other) reach = Math.max(reach, mainRecord(other, doc).backdropReach)
  }
  for (const { effects, styleIdForEffect, overriddenSymbolID } of levels.flat()) {
    // a style may have got other effects since it was applied
    const style = styleIdForEffect?.guid && shelfOf(doc).style(styleIdForEffect.guid)
    const shown = style ? style.get('effects') : effects
    if (shown) reach = Math.max(reach, reachBeneath(shown))
    if (overriddenSymbolID) swapIn(idText(overriddenSymbolID))
  }
  for (const [id, value] of assigned) if (main.defs.get(id)?.type === 'INSTANCE_SWAP') swapIn(String(value))
  return reach * scale
}
