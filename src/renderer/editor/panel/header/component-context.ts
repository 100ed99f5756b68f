import type { NodeRecord } from '../../../../../engine/index.ts'
import { isComponent, isComponentSet, isInstance } from '../../../../shared/document/layer-kinds.ts'
import { componentSetOf, layerAncestors } from '../../components/read-components.ts'
import type { EditorController } from '../../controller/controller.ts'

/** How the selected layers relate to components. */
export interface ComponentContext {
  /** Id of the component set if all layers are inside variants of one set. Otherwise null. */
  set: string | null
  /** Whether every layer is inside a main component. */
  inMain: boolean
}

export function commonComponentContext(ed: EditorController, nodes: readonly NodeRecord[]): ComponentContext {
  // siblings have the same ancestors, so look these up only once per parent
  const above = new Map<string, NodeRecord | null>()
  const mains = nodes.map((node) => {
    const parent = node.parentIndex?.guid ?? ''
    let main = above.get(parent)
    if (main === undefined)
      above.set(parent, (main = layerAncestors(ed, node.guid).find(isComponent) ?? null))
    return main
  })
  const sets = new Set([...new Set(mains)].map((main) => componentSetOf(ed, main)?.guid ?? null))
  const [set = null] = sets
  return { set: sets.size === 1 ? set : null, inMain: nodes.length > 0 && mains.every(Boolean) }
}

export interface ComponentSelection {
  kind: 'instance' | 'set' | 'variant' | 'component'
  node: NodeRecord
}

/**
 * Returns the selected component, variant, component set or instance. Returns null if several layers or any other layer
 * are selected.
 */
export function selectedComponent(
  ed: EditorController,
  nodes: readonly NodeRecord[],
): ComponentSelection | null {
  const [node, more] = nodes
  if (!node || more) return null
  if (isInstance(node)) return { kind: 'instance', node }
  if (isComponentSet(node)) return { kind: 'set', node }
  if (!isComponent(node)) return null
  return { kind: componentSetOf(ed, node) ? 'variant' : 'component', node }
}
