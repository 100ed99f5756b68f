import { idText } from '../../src/shared/variables/values.ts'
import type { DocNode } from '../doc/node.ts'
import { backdropReach } from '../look/bounds.ts'
import { expansionOf } from './instances.ts'
import { mainOf, mainRecord, reachOfChanges } from './mains.ts'

/** How far around an instance something in it may look that shows what lies beneath; 0 for nearly all. */
export function backdropReachIn(instance: DocNode): number {
  const { content } = expansionOf(instance)
  // without its component it shows what its record says
  if (!content) return backdropReach(instance)
  const { doc, main, levels, assigned, scale } = content
  let reach = Math.max(main.backdropReach, reachOfChanges(levels.flat(), doc))
  const swapIn = (id: string | null) => {
    const other = mainOf(doc, id)
    if (other) reach = Math.max(reach, mainRecord(other, doc).backdropReach)
  }
  for (const { overriddenSymbolID } of levels.flat())
    if (overriddenSymbolID) swapIn(idText(overriddenSymbolID))
  for (const [id, value] of assigned) if (main.defs.get(id)?.type === 'INSTANCE_SWAP') swapIn(String(value))
  return reach * scale
}
