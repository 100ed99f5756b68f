import type { NodeRecord } from '../../../../../engine/index.ts'
import { isComponent, isComponentSet, isInstance } from '../../../../shared/document/kinds.ts'
import { ancestors, setOf } from '../../components/reads.ts'
import type { EditorController } from '../../controller/controller.ts'

/** Where a selection lies among components. */
export interface ComponentContext {
  /** The one component set that holds every layer's nearest component. */
  set: string | null
  /** Every layer lies inside some component. */
  inMain: boolean
}

export function componentContext(ed: EditorController, nodes: readonly NodeRecord[]): ComponentContext {
  // layers of one parent share what is above them
  const above = new Map<string, NodeRecord | null>()
  const mains = nodes.map((node) => {
    const parent = node.parentIndex?.guid ?? ''
    let main = above.get(parent)
    if (main === undefined) above.set(parent, (main = ancestors(ed, node.guid).find(isComponent) ?? null))
    return main
  })
  const sets = new Set([...new Set(mains)].map((main) => setOf(ed, main)?.guid ?? null))
  const [set = null] = sets
  return { set: sets.size === 1 ? set : null, inMain: nodes.length > 0 && mains.every(Boolean) }
}

export interface ComponentSelection {
  kind: 'instance' | 'set' | 'variant' | 'component'
  node: NodeRecord
}

/** The single selected component, variant, set or instance. */
export function componentSelection(
  ed: EditorController,
  nodes: readonly NodeRecord[],
): ComponentSelection | null {
  const [node, more] = nodes
  if (!node || more) return null
  if (isInstance(node)) return { kind: 'instance', node }
  if (isComponentSet(node)) return { kind: 'set', node }
  if (!isComponent(node)) return null
  return { kind: setOf(ed, node) ? 'variant' : 'component', node }
}
