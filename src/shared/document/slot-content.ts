/*
 * Finds layers that instances refer to in their property values and rewrites the parent links of
 * those layers. Guids and list order stay the same, so the descendants of a moved layer follow it
 * without changes. The input nodes are not modified.
 */
import { type GuidText, guidKey, type NodeChange } from '../schema/index.ts'
import type { ImportReport } from './schema-conversion.ts'

/**
 * Moves layers that fill an instance's slot into the instance. In files from other programs, these layers are stored
 * separately, on the page.
 */
export function moveSlotContentIntoInstances(nodes: NodeChange[], report: ImportReport): NodeChange[] {
  const byGuid = new Map<GuidText, NodeChange>()
  for (const node of nodes) if (node.guid) byGuid.set(guidKey(node.guid), node)
  const owners = new Map<GuidText, NodeChange>()
  for (const instance of nodes) {
    if (instance.type !== 'INSTANCE' || !instance.guid) continue
    const overrides = instance.symbolData?.symbolOverrides ?? []
    // Content assigned in an override also goes under the instance that holds the override.
    for (const { componentPropAssignments } of [instance, ...overrides]) {
      for (const { value } of componentPropAssignments ?? []) {
        const content = value?.guidValue && byGuid.get(guidKey(value.guidValue))
        // A node has one parent, so the first instance in list order keeps content that several
        // refer to.
        if (!content?.isSlotContent || owners.has(guidKey(content.guid!))) continue
        const parent = content.parentIndex && byGuid.get(guidKey(content.parentIndex.guid))
        // Content that isn't directly on a page stays where it is.
        if (parent?.type === 'CANVAS') owners.set(guidKey(content.guid!), instance)
      }
    }
  }
  if (owners.size === 0) return nodes

  const lastPosition = new Map<GuidText, string>()
  for (const { parentIndex } of nodes) {
    if (!parentIndex) continue
    const parent = guidKey(parentIndex.guid)
    const position = parentIndex.position ?? ''
    if (position > (lastPosition.get(parent) ?? '')) lastPosition.set(parent, position)
  }
  return nodes.map((node) => {
    const instance = node.guid && owners.get(guidKey(node.guid))
    if (!instance) return node
    const parent = guidKey(instance.guid!)
    // A longer string sorts after its own prefix: if the last child is at "a", moved layers get
    // "a~", then "a~~".
    const position = `${lastPosition.get(parent) ?? ''}~`
    lastPosition.set(parent, position)
    report.count(report.mappings, 'slot content → under its instance')
    return { ...node, parentIndex: { guid: instance.guid!, position } }
  })
}
