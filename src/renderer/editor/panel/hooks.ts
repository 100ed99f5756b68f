import { useMemo, useSyncExternalStore } from 'react'
import type { NodeRecord } from '../../../../engine/index.ts'
import { isGroup, isLayer } from '../../../shared/document/layer-kinds.ts'
import type { EditorController } from '../controller/controller.ts'
import { createTopicsVersionSource, NEVER_CHANGES, useEditor, useNodes, useUi } from '../controller/hooks.ts'

/** Returns whether the panel shows captions for its rows. Pass it to `PropertyGrid`. */
export const usePropertyLabels = (): boolean => useUi((ui) => ui.propertyLabels)

/** Returns the parent of each layer. Null for layers directly on the page. */
export function useParentLayers(nodes: readonly NodeRecord[]): (NodeRecord | null)[] {
  const ids = useMemo(() => {
    const found = new Set<string>()
    for (const { parentIndex } of nodes) if (parentIndex?.guid) found.add(parentIndex.guid)
    return [...found]
  }, [nodes])
  const parents = useNodes(ids)
  return useMemo(() => {
    const byId = new Map<string | undefined, NodeRecord>()
    for (const parent of parents) if (parent && isLayer(parent.type)) byId.set(parent.guid, parent)
    return nodes.map((node) => byId.get(node.parentIndex?.guid) ?? null)
  }, [nodes, parents])
}

export function parentLayerOf(ed: EditorController, node: NodeRecord): NodeRecord | null {
  const parent = node.parentIndex?.guid ? ed.store.readNode(node.parentIndex.guid) : null
  return parent && isLayer(parent.type) ? parent : null
}

export const childIds = (ed: EditorController, ref: string): string[] =>
  ed.engine.readNode(ref, { fields: [], childIds: true })?.childIds ?? []

const MAX_GROUP_DEPTH = 64

/** Replaces groups with the layers inside them. `shouldReplace` decides which layers are treated as groups. */
function replaceGroupsWithChildren(
  ed: EditorController,
  nodes: readonly NodeRecord[],
  shouldReplace: (node: NodeRecord) => boolean = isGroup,
  depth = 0,
): NodeRecord[] {
  return nodes.flatMap((node) => {
    if (!shouldReplace(node)) return [node]
    if (depth >= MAX_GROUP_DEPTH) return []
    const inside = ed.store.readNodes(childIds(ed, node.guid)).filter((child) => child !== null)
    return replaceGroupsWithChildren(ed, inside, shouldReplace, depth + 1)
  })
}

/**
 * Returns the ids of the layers, with groups replaced by the layers inside them. Returns null if there are no groups.
 */
export function useUngroupedLayerIds(
  nodes: readonly NodeRecord[],
  shouldReplace: (node: NodeRecord) => boolean = isGroup,
): readonly string[] | null {
  const ed = useEditor()
  const grouped = nodes.some(shouldReplace)
  const structure = useStructureVersion(ed, grouped)
  return useMemo(
    () =>
      grouped && structure >= 0
        ? replaceGroupsWithChildren(ed, nodes, shouldReplace).map((node) => node.guid)
        : null,
    [ed, nodes, shouldReplace, grouped, structure],
  )
}

function useStructureVersion(ed: EditorController, shouldSubscribe: boolean): number {
  const source = useMemo(
    () => (shouldSubscribe ? createTopicsVersionSource(ed.store, ['structure']) : NEVER_CHANGES),
    [ed, shouldSubscribe],
  )
  return useSyncExternalStore(source.subscribe, source.get)
}
