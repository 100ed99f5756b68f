/*
 * Mirrors part of the canvas as an ARIA tree, so that layers can be read and selected without
 * seeing them. The layer tree is reduced to a capped, two-level list, which is rendered as nested
 * items, and activating an item sets the engine's selection. That selection in turn marks the
 * items and feeds a live status text.
 */
import { useMemo } from 'react'
import { tp } from '../../../../shared/i18n/index.ts'
import { useT } from '../../../design/index.ts'
import { useEditor, useEngineSelection, useLayerTree, useUi } from '../../controller/hooks.ts'
import type { LayerTree } from '../../controller/layer-tree.ts'
import { preferenceValue } from '../../controller/preferences.ts'
import { layerTypeName, rowWithDetails } from '../../layers/layer-icons.ts'
import './canvas-windows.css'

/**
 * Limits the whole list, counting top-level layers and children together.
 */
const MAX_ITEMS = 2000

interface ScreenReaderItem {
  id: string
  name: string
  kind: string
  children: ScreenReaderItem[]
}

/**
 * The name of the kind can depend on the parent, so the parent's row is looked up too. An unknown
 * layer gives an empty string.
 */
function layerKindOf(tree: LayerTree, id: string): string {
  const look = rowWithDetails(tree, id)
  return look ? layerTypeName(look, rowWithDetails(tree, tree.nodes.get(id)?.parent)) : ''
}

/** Returns the page's top-level layers and their direct children, frontmost first. */
function listScreenReaderItems(tree: LayerTree): ScreenReaderItem[] {
  const page = tree.nodes.get(tree.page)
  // Copies the children before reversing them, because `reverse` would change the order in the
  // tree itself.
  const tops = [...(page?.children ?? [])].reverse().slice(0, MAX_ITEMS)
  tree.details.prefetch(tops)
  // Shared by both levels and used up depth first. With three top-level layers of 1500 children
  // each, the first takes 1501 places, the second takes itself and 498 children, and the third is
  // left out.
  let left = MAX_ITEMS
  const take = (ids: readonly string[], deep: boolean): ScreenReaderItem[] => {
    const items: ScreenReaderItem[] = []
    for (const id of ids) {
      if (left === 0) break
      left--
      const { name } = tree.details.of(id)
      // Children are read for top-level layers only; the recursive call passes false, which ends
      // the descent there.
      const inside = deep ? [...(tree.nodes.get(id)?.children ?? [])].reverse().slice(0, left) : []
      tree.details.prefetch(inside)
      items.push({ id, name, kind: layerKindOf(tree, id), children: take(inside, false) })
    }
    return items
  }
  return take(tops, true)
}

/** An invisible list of the canvas's layers, with which users of screen readers can read and select them. */
export function ScreenReaderTree() {
  const on = useUi((ui) => preferenceValue(ui, 'screenReader'))
  return on ? <LayerTreeItems /> : null
}

function LayerTreeItems() {
  const t = useT()
  const ed = useEditor()
  const tree = useLayerTree()
  const { refs } = useEngineSelection(ed.store)
  // Building the list can visit thousands of layers, so a mere change of selection reuses it.
  const items = useMemo(() => listScreenReaderItems(tree), [tree])
  const selected = new Set(refs)
  // `only` is undefined if nothing is selected. The status uses the tree and not `items`, so it
  // can also name a layer that is nested too deeply for the list.
  const [only, ...others] = refs
  const status =
    only === undefined
      ? t('Nothing selected')
      : others.length > 0
        ? tp(refs.length, '{n} layer selected', '{n} layers selected')
        : t('{name}, {kind}, selected', {
            name: tree.details.of(only).name,
            kind: t(layerKindOf(tree, only)),
          })

  const item = ({ id, name, kind, children }: ScreenReaderItem, level: number) => (
    <li
      key={id}
      role="treeitem"
      tabIndex={-1}
      aria-level={level}
      aria-selected={selected.has(id)}
      aria-label={`${name}, ${t(kind)}`}
      onClick={(event) => {
        // A child's item lies inside its parent's item. Without this, the click would bubble up
        // and select the parent instead.
        event.stopPropagation()
        ed.engine.setSelection([id])
      }}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' && event.key !== ' ') return
        // Keeps the space bar from scrolling.
        event.preventDefault()
        event.stopPropagation()
        ed.engine.setSelection([id])
      }}
    >
      {children.length > 0 && <ul role="group">{children.map((child) => item(child, level + 1))}</ul>}
    </li>
  )
  return (
    <div className="mirror">
      <ul role="tree" aria-label={t('Canvas')} aria-multiselectable>
        {items.map((each) => item(each, 1))}
      </ul>
      <div role="status" aria-live="polite">
        {status}
      </div>
    </div>
  )
}
