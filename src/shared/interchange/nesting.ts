import type { NodeTable } from '../document/index.ts'
import { type GUID, guidKey } from '../schema/index.ts'

/**
 * How deeply layers can be nested so that an editor can still open the document. Normal documents have a few dozen
 * levels.
 */
const MAX_LAYER_DEPTH = 4096
/**
 * How many components can be nested, each with an instance of the next one inside. If there are more, the document
 * can't be drawn or edited.
 */
const MAX_COMPONENT_DEPTH = 256

type Nodes = Pick<NodeTable, 'nodes'>

/** Whether a document's layers or components are nested more deeply than an editor can handle. */
export function isNestedTooDeeply({ nodes }: Nodes): boolean {
  const levels = new Map<string, number>()
  /** The component that contains each layer. A component contains itself. */
  const components = new Map<string, string | null>()
  for (const start of nodes.keys()) {
    const way: string[] = []
    let key: string | undefined = start
    while (key !== undefined && !levels.has(key)) {
      // stops the loop if layers are inside each other
      levels.set(key, 0)
      way.push(key)
      const parent: GUID | undefined = nodes.get(key)?.parentIndex?.guid
      key = parent && guidKey(parent)
    }
    let level = key === undefined ? 0 : levels.get(key)!
    let component = (key !== undefined && components.get(key)) || null
    for (const each of way.reverse()) {
      if (nodes.get(each)?.type === 'SYMBOL') component = each
      levels.set(each, ++level)
      components.set(each, component)
    }
    if (level > MAX_LAYER_DEPTH) return true
  }
  return componentNestingDepth(groupNestedComponents({ nodes }, components)) > MAX_COMPONENT_DEPTH
}

/** Returns, for each component, the components of which it contains instances. */
function groupNestedComponents({ nodes }: Nodes, componentByLayer: ReadonlyMap<string, string | null>) {
  const shown = new Map<string, Set<string>>()
  for (const [key, { type, symbolData }] of nodes) {
    const holder = type === 'INSTANCE' && symbolData?.symbolID && componentByLayer.get(key)
    if (!holder) continue
    if (!shown.has(holder)) shown.set(holder, new Set())
    shown.get(holder)!.add(guidKey(symbolData!.symbolID!))
  }
  return shown
}

/**
 * Returns the length of the longest chain of components in which each contains an instance of the next. Works without
 * recursion, because a malicious file could otherwise overflow the stack.
 */
function componentNestingDepth(nestedComponents: ReadonlyMap<string, ReadonlySet<string>>): number {
  const lengths = new Map<string, number>()
  let longest = 0
  for (const start of nestedComponents.keys()) {
    const open = [start]
    while (open.length > 0) {
      const component = open.at(-1)!
      const inner = nestedComponents.get(component) ?? []
      if (lengths.has(component)) {
        // this is the second visit, so all components inside this one have been counted, unless they contain each other
        open.pop()
        let length = 1
        for (const each of inner) length = Math.max(length, 1 + (lengths.get(each) ?? 0))
        lengths.set(component, Math.max(lengths.get(component)!, length))
        longest = Math.max(longest, length)
      } else {
        lengths.set(component, 0)
        for (const each of inner) if (!lengths.has(each)) open.push(each)
      }
    }
  }
  return longest
}
