import { useEffect, useSyncExternalStore } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { isComponent, isComponentSet } from '../../../../shared/document/layer-kinds.ts'
import { readLayerRecord } from '../../components/read-components.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor, useEngineSelection } from '../../controller/hooks.ts'
import { childIds } from '../hooks.ts'

/**
 * The component sets in which variants are edited together, by editor. Selecting a layer in one of their variants also
 * selects the matching layers in the other variants.
 */
const setsEditedTogether = new WeakMap<EditorController, Set<string>>()
const listeners = new Set<() => void>()

const multiEditedSets = (ed: EditorController): ReadonlySet<string> => setsEditedTogether.get(ed) ?? new Set()
export const isMultiEdited = (ed: EditorController, set: string | null): boolean =>
  set !== null && multiEditedSets(ed).has(set)

export function setMultiEdit(ed: EditorController, componentSetId: string, isEnabled: boolean): void {
  const sets = new Set(multiEditedSets(ed))
  if (isEnabled) sets.add(componentSetId)
  else sets.delete(componentSetId)
  setsEditedTogether.set(ed, sets)
  for (const listener of [...listeners]) listener()
}

const subscribe = (listener: () => void) => {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}
export function useMultiEdit(set: string | null): boolean {
  const ed = useEditor()
  return useSyncExternalStore(subscribe, () => isMultiEdited(ed, set))
}

const MAX_DEPTH = 256
const childrenWithName = (ed: EditorController, parent: string, name: string | undefined): NodeRecord[] =>
  ed.engine.readNodes(childIds(ed, parent), { fields: ['name'] }).filter((child) => child.name === name)

/**
 * Returns a layer and the matching layers in the other variants of its component set, or null if the variants aren't
 * edited together. Layers match if they and their ancestors have equal names. Siblings with equal names are matched by
 * their order.
 */
function matchingLayersInVariants(ed: EditorController, layerId: string): string[] | null {
  const path: { name: string | undefined; at: number }[] = []
  let node = readLayerRecord(ed, layerId)
  for (let level = 0; node && level < MAX_DEPTH; level++) {
    const parent: NodeRecord | null = node.parentIndex?.guid
      ? readLayerRecord(ed, node.parentIndex.guid)
      : null
    if (!parent) return null
    if (isComponent(node) && isComponentSet(parent)) {
      if (path.length === 0 || !isMultiEdited(ed, parent.guid)) return null
      const variant = node.guid
      const others = ed.engine
        .readNodes(childIds(ed, parent.guid), { fields: [] })
        .filter((child) => isComponent(child) && child.guid !== variant)
      const likes = others.flatMap(({ guid }) => {
        let at: string | undefined = guid
        for (const step of path) at = at && childrenWithName(ed, at, step.name)[step.at]?.guid
        return at ?? []
      })
      return [layerId, ...likes]
    }
    const { guid, name } = node
    path.unshift({
      name,
      at: Math.max(
        0,
        childrenWithName(ed, parent.guid, name).findIndex((like) => like.guid === guid),
      ),
    })
    node = parent
  }
  return null
}

/**
 * If the variants of a component set are edited together, extends the selection of a single layer to the matching
 * layers in the other variants.
 */
export function useSelectMatchingLayers(): void {
  const ed = useEditor()
  const { refs } = useEngineSelection(ed.store)
  const only = refs.length === 1 ? refs[0] : undefined
  useEffect(() => {
    if (!only || multiEditedSets(ed).size === 0) return
    const all = matchingLayersInVariants(ed, only)
    if (all && all.length > 1) ed.engine.setSelection(all)
  }, [ed, only])
}
