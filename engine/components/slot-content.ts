import { slotPropertyId } from '../../src/shared/components/properties.ts'
import { multiply } from '../../src/shared/geometry/matrix.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer, Matrix } from '../layer.ts'
import { rememberSlotContent } from './concurrent-slots.ts'
import { createDetachedLayers } from './detached-layers.ts'
import { InnerLayer } from './inner-layer.ts'
import type { SharedLayer, SharedLayerTree } from './shared-layers.ts'
import { sharedLayersOf } from './visible-values.ts'
import { setPropertyValue } from './write-overrides.ts'

/**
 * Returns the frame that contains an instance's own layers for a slot. If the slot still shows the component's layers,
 * this first creates the frame, with copies of them. Returns null if the layer isn't a slot in an instance.
 */
export function getOrCreateSlotContent(engine: EngineInstance, layer: Layer): DocNode | null {
  if (!(layer instanceof InnerLayer)) return null
  const { sharedLayer } = layer
  if (!sharedLayer.merged.rec.isSlot) return null
  return sharedLayer.instanceSlotContent ?? createSlotContent(engine, layer, true)
}

/**
 * Finds the slot that contains a layer of the component, and the child indexes that lead from the slot to the layer.
 */
function findPositionInSlot(layer: Layer): { slot: Layer; way: number[] } | null {
  const way: number[] = []
  for (let up = layer; up.parent instanceof InnerLayer; up = up.parent) {
    way.unshift(up.parent.children.indexOf(up))
    if (up.parent.get('isSlot')) return { slot: up.parent, way }
    if (up.parent.sharedLayer.isInstance) return null
  }
  return null
}

/**
 * Replaces each layer that a component has put into a slot by its copy in the instance's own slot content, which can be
 * moved and deleted. Other layers stay as they are.
 */
export function copySlotLayersForEditing(engine: EngineInstance, layers: readonly Layer[]): Layer[] {
  // find all positions first, because filling a slot replaces the layers in it
  const places = layers.map(findPositionInSlot)
  return layers.map((layer, i) => {
    const { slot, way = [] } = places[i] ?? {}
    let own = slot ? getOrCreateSlotContent(engine, slot) : null
    for (const at of way) own = own?.nodes[at] ?? null
    return own ?? layer
  })
}

/**
 * Creates the frame for an instance's own content of a slot, either empty or with copies of the layers that the slot
 * shows.
 */
export function createSlotContent(
  engine: EngineInstance,
  slot: InnerLayer,
  withCopies: boolean,
): DocNode | null {
  const property = slotPropertyId(slot.sharedLayer.merged.rec)
  if (!property) return null
  const write = engine.steps.write!
  const { top, sharedLayer } = slot
  const content = write.create(top, {
    type: 'FRAME',
    name: slot.get('name'),
    isSlotContent: true,
    size: slot.laid.size,
    frameMaskDisabled: slot.get('frameMaskDisabled'),
  })
  const made = createDetachedLayers(write, withCopies ? (sharedLayer.children as SharedLayer[]) : [], content)
  rememberSlotContent(content, slot, made.values())
  setPropertyValue(write, slot.containingInstance, property, { value: { guidValue: content.guid } })
  engine.updateDerivedState()
  return content
}

/**
 * Gives the frames with an instance's own slot content the positions and sizes of their slots. The frames are children
 * of the instance, so positions are relative to it.
 */
export function positionSlotContents(top: DocNode) {
  const body = sharedLayersOf(top)
  if (body) positionSlotContentsIn(body, null, top)
}

function positionSlotContentsIn(
  layerTree: SharedLayerTree,
  outerTransform: Matrix | null,
  instance: DocNode,
) {
  for (const sub of layerTree.allLayers) {
    const filling = sub.instanceSlotContent
    if (filling?.parent === instance)
      instance.doc.applyLayoutResult(filling, {
        size: sub.laid.size,
        transform: transformInInstance(sub, outerTransform),
      })
    if (sub.isInstance && sub.nestedTree)
      positionSlotContentsIn(sub.nestedTree, transformInInstance(sub, outerTransform), instance)
  }
}

/**
 * Returns the transform of a layer relative to the outermost instance. `outerTransform` is that of the nested instance
 * that contains it.
 */
function transformInInstance(sharedLayer: SharedLayer, outerTransform: Matrix | null): Matrix {
  let matrix = sharedLayer.laid.transform
  for (let up = sharedLayer.parent; up?.parent; up = up.parent) matrix = multiply(up.laid.transform, matrix)
  return outerTransform ? multiply(outerTransform, matrix) : matrix
}
