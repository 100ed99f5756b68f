import { isComponentSet, isLayer } from '../../src/shared/document/kinds.ts'
import { chain } from '../doc/layers.ts'
import type { Command } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer } from '../layer.ts'
import { command } from './command.ts'

const pickable = (layer: Layer) => layer.get('visible') && !layer.get('locked')

/** The selection's siblings, or the page's children. */
function peers(it: EngineInstance): Layer[] {
  const parents = new Set(it.selected.map((layer) => layer.parent).filter((parent) => parent !== null))
  if (!parents.size && it.page) parents.add(it.page)
  return [...parents].flatMap((parent) => parent.children.filter(pickable))
}

/** For each child the next one that can be picked, round in a circle; itself where there is no other. */
function neighbours(parent: Layer, step: number): Map<string, string> {
  const row = step > 0 ? parent.children.toReversed() : parent.children
  const found = new Map<string, string>()
  let next = row.findLast(pickable)?.id
  for (const layer of row) {
    found.set(layer.id, next ?? layer.id)
    if (pickable(layer)) next = layer.id
  }
  return found
}

function sibling(it: EngineInstance, step: number) {
  const rows = new Map<string, Map<string, string>>()
  const next = it.selected.flatMap(({ id, parent }) => {
    if (!parent) return []
    let row = rows.get(parent.id)
    if (!row) rows.set(parent.id, (row = neighbours(parent, step)))
    return row.get(id) ?? []
  })
  // where all are selected the keyboard has no other way to one of them
  const selected = new Set(it.selection)
  const stays = next.length > 1 && next.every((id) => selected.has(id))
  if (next.length) it.choose(stays ? [it.selection.at(step > 0 ? 0 : -1)!] : next)
}

/** By kinds and names from the screen or variant that holds a layer, whatever that one is called; empty for a screen. */
function pathInDesign(layer: Layer): string {
  const steps: string[] = []
  for (const up of chain(layer)) {
    const holder = up.parent
    if (!holder || !isLayer(holder.node.type) || holder.node.type === 'SECTION') break
    if (isComponentSet(holder.node.rec)) return [...steps, holder.id].join('\n')
    steps.push(`${up.node.type} ${up.get('name')}`)
  }
  return steps.join('\n')
}

const onSelection = (run: (it: EngineInstance) => void): Command =>
  command(undefined, {}, run, (_it, refs) => refs.length > 0)

/** They change only what is selected. */
export const selectCommands: Record<string, Command> = {
  SELECT_ALL: command(undefined, {}, (it) => it.choose(peers(it).map((layer) => layer.id))),
  SELECT_NONE: onSelection((it) => it.choose([])),
  SELECT_INVERSE: command(undefined, {}, (it) => {
    const selected = new Set(it.selection)
    it.choose(peers(it).flatMap((layer) => (selected.has(layer.id) ? [] : [layer.id])))
  }),
  SELECT_CHILDREN: onSelection((it) => {
    const children = it.selected.flatMap((layer) => layer.children.filter(pickable))
    if (children.length) it.choose(children.map((layer) => layer.id))
  }),
  SELECT_PARENT: onSelection((it) => {
    const parents = it.selected.flatMap((layer) =>
      layer.parent && layer.parent.node.type !== 'CANVAS' ? [layer.parent.id] : [],
    )
    if (parents.length) it.choose(parents)
  }),
  SELECT_NEXT_SIBLING: onSelection((it) => sibling(it, 1)),
  SELECT_PREV_SIBLING: onSelection((it) => sibling(it, -1)),
  SELECT_MATCHING: onSelection((it) => {
    const wanted = new Set(it.selected.map(pathInDesign).filter(Boolean))
    const found: string[] = []
    const visit = (layers: readonly Layer[]) => {
      // nobody sees or changes what lies in a hidden or locked screen
      for (const layer of layers.filter(pickable)) {
        if (wanted.has(pathInDesign(layer))) found.push(layer.id)
        visit(layer.children)
      }
    }
    if (it.page) visit(it.page.children)
    if (found.length) it.choose(found)
  }),
}
