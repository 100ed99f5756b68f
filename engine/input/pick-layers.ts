import {
  canContainLayers,
  isAutoLayoutMode,
  isGroup,
  isLayer,
  isSizedByContent,
} from '../../src/shared/document/layer-kinds.ts'
import { invert, transformPoint } from '../../src/shared/geometry/matrix.ts'
import { isTopDesign, visibleKindOf, withAncestors } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import { hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer, Vector } from '../layer.ts'
import { pageSceneOf } from '../scene/page-scenes.ts'
import type { Write } from '../steps/write.ts'

/**
 * Distance from a layer within which a press still selects it, in CSS pixels. This makes thin lines easier to select.
 */
const PICK_REACH = 2

/**
 * The layers that a press on the page can refer to. A click selects the outermost layer that isn't an open container
 * (see `isClickThroughContainer`), a double click goes one level deeper, and a click with Mod selects the deepest
 * layer.
 */
export interface PickedLayers {
  /** The layers under the pointer, from the outermost to the deepest. The list ends before a locked layer. */
  chain: readonly Layer[]
}

/** Whether a layer can be seen. If a single design is shown alone (`focused`), all layers outside it are hidden. */
export const isVisibleInFocus = ({ focused }: EngineInstance, layer: Layer): boolean =>
  !focused || withAncestors(layer).includes(focused)

/** Returns the visible layers at a point on the page, with the topmost first. */
export function visibleLayersAt(engine: EngineInstance, pagePoint: Vector, reach: number): Layer[] {
  const { shownPage } = engine
  const found = shownPage ? pageSceneOf(engine, shownPage).layersAtPoint(pagePoint.x, pagePoint.y, reach) : []
  return engine.focused ? found.filter((layer) => isVisibleInFocus(engine, layer)) : found
}

/**
 * Returns the topmost layer at a point on the page, with its ancestors. `reach`: distance from a layer within which the
 * press still selects it, in screen pixels. `isIgnored`: which layers to ignore.
 */
export function pickTopmostLayer(
  engine: EngineInstance,
  pagePoint: Vector,
  reach = PICK_REACH,
  isIgnored?: (layer: Layer) => boolean,
): PickedLayers | null {
  for (const layer of visibleLayersAt(engine, pagePoint, reach / engine.camera.zoom)) {
    if (isIgnored?.(layer)) continue
    const way = withAncestors(layer)
      .reverse()
      .filter((up) => isLayer(up.node.type))
    const locked = way.findIndex((up) => up.get('locked'))
    if (locked === 0 || (layer.node.type === 'SLICE' && !engine.view.showSlices)) continue
    return { chain: locked > 0 ? way.slice(0, locked) : way }
  }
  return null
}

/**
 * Returns the layer that a click with Mod selects, with its ancestors. If the pointer is on an empty part of a group,
 * this is the shape that is visible behind the group.
 */
export function pickThroughGroups(engine: EngineInstance, pagePoint: Vector): PickedLayers | null {
  const top = pickTopmostLayer(engine, pagePoint)
  const isGap = (layer: Layer) => isGroup(visibleKindOf(layer))
  if (!top || !isGap(top.chain.at(-1)!)) return top
  const seen = pickTopmostLayer(engine, pagePoint, PICK_REACH, isGap)
  return seen && !isClickThroughContainer(engine, seen.chain.at(-1)!) ? seen : top
}

/**
 * Whether a layer is an open container: a click inside selects its children, and not the container. This applies to
 * sections, component sets, and frames directly on the page.
 */
export function isClickThroughContainer(engine: EngineInstance, layer: Layer): boolean {
  const type = layer.node.type
  if (layer.containingInstance || engine.postIds.has(layer.id)) return false
  if (type === 'SECTION' || layer.get('isStateGroup')) return true
  return type !== 'INSTANCE' && isTopDesign(layer.node) && layer.children.length > 0
}

/**
 * Returns the layer that a plain click selects. Null on the empty background of an open container, such as a section or
 * a top-level frame, where a click only selects children.
 */
export function layerForClick(engine: EngineInstance, { chain: way }: PickedLayers): Layer | null {
  if (engine.viewer?.inspect) return way.at(-1) ?? null
  // after the user has entered a group, a click selects a layer at the same level or at that of a surrounding container
  const levels = new Set(
    [...new Set(engine.selected.map(({ parent }) => parent))].flatMap(withAncestors).map(({ id }) => id),
  )
  for (let i = way.length - 1; i >= 0; i--)
    if (i > 0 && levels.has(way[i]!.parent!.id) && !isClickThroughContainer(engine, way[i]!)) return way[i]!
  return way.find((layer) => !isClickThroughContainer(engine, layer)) ?? null
}

/** Returns the layer one level below the selected one, which a double click selects. */
export function layerForDoubleClick(engine: EngineInstance, { chain: way }: PickedLayers): Layer | null {
  const selected = new Set(engine.selection)
  const at = way.findIndex((layer) => selected.has(layer.id))
  return at < 0 ? null : (way[at + 1] ?? null)
}

/**
 * Returns the parent for a new layer at a point on the page. If there is a slot of an instance at this point, creates
 * separate content for the slot, to which layers can be added. This changes the document, so an undo step must be open.
 */
export function parentForNewLayer(engine: EngineInstance, pagePoint: Vector, drawnLayer?: DocNode): DocNode {
  const moving = new Set(drawnLayer && [drawnLayer.id])
  const found = dropContainerAt(engine, pagePoint, moving, true)
  const content = found?.containingInstance && hooks.getOrCreateSlotContent(engine, found)
  return (content ||
    (found?.containingInstance ? dropContainerAt(engine, pagePoint, moving) : found) ||
    engine.shownPage) as DocNode
}

/**
 * If a new layer is in an auto layout, this makes it part of that layout, at the index that its position suggests.
 * `newChildren`: other layers that become children of the new one.
 */
export function addToAutoLayout(
  engine: EngineInstance,
  write: Write,
  node: DocNode,
  pagePoint: Vector,
  newChildren: readonly DocNode[] = [],
) {
  const parent = node.parent!
  const flows = isAutoLayoutMode(parent.get('stackMode'))
  if (flows) engine.updateDerivedState()
  const point = flows && transformPoint(invert(engine.doc.pageMatrix(parent)), pagePoint.x, pagePoint.y)
  const slot = point && hooks.findDropPosition(parent, point, [node, ...newChildren])
  for (const other of newChildren) write.move(other, node, Number.POSITIVE_INFINITY)
  if (!slot) return
  write.set(node, { stackPositioning: undefined, ...slot.fields })
  write.move(node, parent, slot.index, { keepLocal: true })
}

/**
 * Returns the deepest container at a point on the page to which layers can be added by dropping or drawing.
 * - `draggedIds`: ids of the dragged layers
 * - `allowSlots`: whether to consider slots of instances that still show the component's layers
 * - `isIgnored`: which containers to ignore
 */
export function dropContainerAt(
  engine: EngineInstance,
  pagePoint: Vector,
  draggedIds: ReadonlySet<string>,
  allowSlots = false,
  isIgnored?: (layer: Layer) => boolean,
): Layer | null {
  for (const layer of visibleLayersAt(engine, pagePoint, 0)) {
    if (layer.containingInstance ? !allowSlots || !layer.get('isSlot') : !canContainLayers(layer.node.type))
      continue
    if (isSizedByContent(visibleKindOf(layer)) || isIgnored?.(layer)) continue
    const way = withAncestors(layer)
    if (way.some((up) => draggedIds.has(up.id) || up.get('locked') || isLibraryAssetCopy(up))) continue
    return layer
  }
  // next to the design that is shown alone, layers are still drawn into this design
  return engine.focused ?? engine.shownPage
}

/**
 * Whether a layer is a local copy of a library asset, which can only be changed in the library. Layers inside an
 * instance of it can be changed, since the instance stores these changes.
 */
const isLibraryAssetCopy = (layer: Layer) => !layer.containingInstance && !!layer.node.rec.sourceLibraryKey
