import { isComponent } from '../document/layer-kinds.ts'
import { type GUID, type GuidText, guidKey, type NodeChange } from '../schema/index.ts'

/**
 * Replaces the keys by which overrides identify the layers of an instance by the ids of these layers. The keys stay the
 * same when layers are copied, but other programs don't know them.
 */
export function resolveOverridePathsToGuids(nodes: NodeChange[]): NodeChange[] {
  const keyed = nodes.filter((node) => node.layerKey && node.guid)
  if (keyed.length === 0) return nodes
  const byGuid = new Map(nodes.flatMap((node) => (node.guid ? [[guidKey(node.guid), node] as const] : [])))
  const layers = groupLayersByComponent(nodes, byGuid)
  const anywhere = new Map<GuidText, NodeChange | null>()
  for (const node of keyed) {
    const key = guidKey(node.layerKey!)
    anywhere.set(key, anywhere.has(key) ? null : node)
  }

  const plain = (instance: NodeChange, entries: NodeChange[]) =>
    entries.map((entry) => {
      const guids = entry.guidPath?.guids
      if (!guids?.length) return entry
      let main = instance.symbolData?.symbolID
      const path = guids.map((key, at): GUID => {
        const name = guidKey(key)
        const own = main && layers.get(guidKey(main))?.get(name)
        // A component property may have replaced the instance's component by another one. The key isn't found in the
        // original component then, so all components are searched.
        const layer = own ?? byGuid.get(name) ?? anywhere.get(name)
        if (layer)
          main = swappedComponentAt(entries, guids.slice(0, at + 1)) ?? layer.symbolData?.symbolID ?? main
        return layer?.guid ?? key
      })
      return { ...entry, guidPath: { guids: path } }
    })

  return nodes.map((node) => {
    const { symbolData, derivedSymbolData } = node
    if (!symbolData) return node
    const next = { ...node }
    if (symbolData.symbolOverrides) {
      next.symbolData = { ...symbolData, symbolOverrides: plain(node, symbolData.symbolOverrides) }
    }
    if (derivedSymbolData) next.derivedSymbolData = plain(node, derivedSymbolData)
    return next
  })
}

function swappedComponentAt(overrides: NodeChange[], layerPath: GUID[]): GUID | undefined {
  const text = layerPath.map(guidKey).join()
  return overrides.find(
    ({ guidPath, overriddenSymbolID }) => overriddenSymbolID && guidPath?.guids?.map(guidKey).join() === text,
  )?.overriddenSymbolID
}

/** Returns the layers in each component by the keys that overrides use for them. */
function groupLayersByComponent(nodes: NodeChange[], nodesByGuid: ReadonlyMap<GuidText, NodeChange>) {
  const components = new Map<NodeChange, NodeChange | null>()
  const componentOf = (node: NodeChange): NodeChange | null => {
    const way: NodeChange[] = []
    let at: NodeChange | undefined = node
    while (at && !components.has(at) && !isComponent(at)) {
      // stops the loop if layers are inside each other
      components.set(at, null)
      way.push(at)
      at = at.parentIndex && nodesByGuid.get(guidKey(at.parentIndex.guid))
    }
    const found = at ? (isComponent(at) ? at : (components.get(at) ?? null)) : null
    for (const each of way) components.set(each, found)
    return found
  }
  const layers = new Map<GuidText, Map<GuidText, NodeChange>>()
  for (const node of nodes) {
    const component = isComponent(node) ? null : componentOf(node)
    if (!component?.guid || !node.guid) continue
    const key = guidKey(component.guid)
    const own = layers.get(key) ?? new Map<GuidText, NodeChange>()
    layers.set(key, own.set(guidKey(node.layerKey ?? node.guid), node))
  }
  return layers
}
