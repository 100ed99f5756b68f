// Commands that select layers by their position in the layer tree. For selecting by appearance, see
// src/renderer/editor/features/basic-commands/select-same.ts

import { isComponentSet, isLayer } from '../../src/shared/document/layer-kinds.ts'
import { withAncestors } from '../doc/layer-tree.ts'
import type { Command } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'
import { defineCommand } from './command.ts'

const isSelectable = (layer: Layer) => layer.get('visible') && !layer.get('locked')

/** Returns the visible, unlocked siblings of the selected layers, or the page's top-level layers. */
function selectableSiblingsOfSelection(engine: EngineInstance): Layer[] {
  const parents = new Set(engine.selected.map((layer) => layer.parent).filter((parent) => parent !== null))
  if (!parents.size && engine.page) parents.add(engine.page)
  return [...parents].flatMap((parent) => parent.children.filter(isSelectable))
}

/**
 * Maps each child of a layer to the selectable child after it, or before it if `step` is negative. The last child is
 * followed by the first.
 */
function nextSiblingIds(parent: Layer, step: number): Map<string, string> {
  const row = step > 0 ? parent.children.toReversed() : parent.children
  const found = new Map<string, string>()
  let next = row.findLast(isSelectable)?.id
  for (const layer of row) {
    found.set(layer.id, next ?? layer.id)
    if (isSelectable(layer)) next = layer.id
  }
  return found
}

function selectSibling(engine: EngineInstance, step: number) {
  const rows = new Map<string, Map<string, string>>()
  const next = engine.selected.flatMap(({ id, parent }) => {
    if (!parent) return []
    let row = rows.get(parent.id)
    if (!row) rows.set(parent.id, (row = nextSiblingIds(parent, step)))
    return row.get(id) ?? []
  })
  // if all siblings are selected, moving on to the next ones would select all of them again; select only the first or
  // last one, so that single layers can be reached with the keyboard
  const selected = new Set(engine.selection)
  const stays = next.length > 1 && next.every((id) => selected.has(id))
  if (next.length) engine.selectAsUser(stays ? [engine.selection.at(step > 0 ? 0 : -1)!] : next)
}

/**
 * Describes where a layer is within its screen or variant, by the types and names of the layer and its ancestors.
 * Matching layers in other screens have the same description. Empty for a screen itself.
 */
function pathInTopLevelFrame(layer: Layer): string {
  const steps: string[] = []
  for (const up of withAncestors(layer)) {
    const holder = up.parent
    if (!holder || !isLayer(holder.node.type) || holder.node.type === 'SECTION') break
    if (isComponentSet(holder.node.rec)) return [...steps, holder.id].join('\n')
    steps.push(`${up.node.type} ${up.get('name')}`)
  }
  return steps.join('\n')
}

const selectionCommand = (run: (it: EngineInstance) => void): Command =>
  defineCommand(undefined, {}, run, (_it, refs) => refs.length > 0)

/** Commands that only change the selection. */
export const selectCommands: Record<string, Command> = {
  SELECT_ALL: defineCommand(undefined, {}, (it) =>
    it.selectAsUser(selectableSiblingsOfSelection(it).map((layer) => layer.id)),
  ),
  SELECT_NONE: selectionCommand((it) => it.selectAsUser([])),
  SELECT_INVERSE: defineCommand(undefined, {}, (it) => {
    const selected = new Set(it.selection)
    it.selectAsUser(
      selectableSiblingsOfSelection(it).flatMap((layer) => (selected.has(layer.id) ? [] : [layer.id])),
    )
  }),
  SELECT_CHILDREN: selectionCommand((it) => {
    const children = it.selected.flatMap((layer) => layer.children.filter(isSelectable))
    if (children.length) it.selectAsUser(children.map((layer) => layer.id))
  }),
  SELECT_PARENT: selectionCommand((it) => {
    const parents = it.selected.flatMap((layer) =>
      layer.parent && layer.parent.node.type !== 'CANVAS' ? [layer.parent.id] : [],
    )
    if (parents.length) it.selectAsUser(parents)
  }),
  SELECT_NEXT_SIBLING: selectionCommand((it) => selectSibling(it, 1)),
  SELECT_PREV_SIBLING: selectionCommand((it) => selectSibling(it, -1)),
  SELECT_MATCHING: selectionCommand((it) => {
    const wanted = new Set(it.selected.map(pathInTopLevelFrame).filter(Boolean))
    const found: string[] = []
    const visit = (layers: readonly Layer[]) => {
      // skip the contents of hidden or locked screens
      for (const layer of layers.filter(isSelectable)) {
        if (wanted.has(pathInTopLevelFrame(layer))) found.push(layer.id)
        visit(layer.children)
      }
    }
    if (it.page) visit(it.page.children)
    if (found.length) it.selectAsUser(found)
  }),
}
