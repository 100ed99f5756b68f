/*
 * Turns frames in a component into slots, and resets or empties slots in instances. A slot is a
 * frame bound to a SLOT property, so making one comes down to `addComponentProperty`, which
 * creates the definition and marks the frame. Resetting and emptying work on the instance instead:
 * `requireSlot` finds the slot there, and the command changes the property's value or the frame
 * with the instance's own content.
 */
import { layerRefs } from '../../../src/shared/calls/arguments.ts'
import { slotPropertyId, uniquePropertyName } from '../../../src/shared/components/properties.ts'
import type { DefLike } from '../../../src/shared/components/variants.ts'
import { defineCommand } from '../../commands/command.ts'
import { wrapInFrame } from '../../commands/structure.ts'
import type { DocNode } from '../../doc/node.ts'
import type { Command } from '../../hooks.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Layer } from '../../layer.ts'
import { InnerLayer, slotReplacedBy } from '../inner-layer.ts'
import { closestComponent, propertyOwnerOf } from '../main-components.ts'
import { createSlotContent } from '../slot-content.ts'
import { setPropertyValue, writeOverrides } from '../write-overrides.ts'
import { storedLayers } from './common.ts'
import { addComponentProperty } from './properties.ts'

/** Returns the layers that are inside a component. Only these can become slots. */
const layersInComponents = (it: EngineInstance, refs: readonly string[]): DocNode[] =>
  storedLayers(it, refs).filter((node) => node.parent && closestComponent(node.parent))

/** Converts a frame in a component to a slot. Returns the id of the property that the slot gets. */
export function convertToSlot(engine: EngineInstance, frame: DocNode): string {
  // The frame must be inside a component, which both callers make sure of.
  const definer = propertyOwnerOf(closestComponent(frame)!)
  // A free name is chosen here because `addComponentProperty` keeps a given slot name even if
  // another property has it.
  const name = uniquePropertyName(
    (definer.rec.componentPropDefs ?? []) as DefLike[],
    frame.rec.name || 'Slot',
  )
  return addComponentProperty(engine, { type: 'SLOT', name, bind: [frame.key] }, [definer.key])[0]!
}

function convertFramesToSlots(engine: EngineInstance, _args: unknown, layerIds: readonly string[]): string[] {
  const frames = layersInComponents(engine, layerIds).filter(({ rec }) => rec.type === 'FRAME' && !rec.isSlot)
  if (!frames.length) engine.refuse({ code: 'nothing-to-apply' })
  // Checked for all frames before the first one is converted.
  if (frames.some((frame) => frame.get('stackMode') === 'GRID')) engine.refuse({ code: 'grid-slot' })
  for (const frame of frames) convertToSlot(engine, frame)
  return frames.map(({ key }) => key)
}

/**
 * Returns the layers if they all belong to one component, as a slot can't contain layers of several. Otherwise returns
 * an empty list.
 */
function layersInOneComponent(it: EngineInstance, refs: readonly string[]): DocNode[] {
  const nodes = layersInComponents(it, refs)
  // Two layers in one variant give a size of 1. Layers in two variants of the same set give 2, so
  // they don't qualify.
  return new Set(nodes.map(closestComponent)).size === 1 ? nodes : []
}

function wrapInNewSlot(engine: EngineInstance, _args: unknown, layerIds: readonly string[]): string[] {
  const nodes = layersInOneComponent(engine, layerIds)
  if (!nodes.length) engine.refuse({ code: 'nothing-to-apply' })
  const frame = wrapInFrame(engine, nodes, { type: 'FRAME', name: 'Slot', frameMaskDisabled: true })
  // `addComponentProperty` reads the visible values of the new frame, so the derived state has to
  // include it by then.
  engine.updateDerivedState()
  convertToSlot(engine, frame)
  engine.select([frame.key])
  return [frame.key]
}

/**
 * Returns the slot to which the first id belongs. This is the id of the slot itself, or of the frame with the
 * instance's own content for the slot.
 */
function requireSlot(engine: EngineInstance, layerIds: readonly string[]): InnerLayer {
  const layer: Layer | null = engine.doc.layer(layerIds[0] ?? '')
  // A slot seen in an instance is an `InnerLayer` already. A frame with the instance's own content
  // is a stored layer and leads to the slot that it replaces.
  const slot = layer instanceof InnerLayer ? layer : layer && slotReplacedBy(layer as DocNode)
  if (!slot?.sharedLayer.merged.rec.isSlot) engine.refuse({ code: 'nothing-to-apply' })
  return slot
}

export const slotCommands: Record<string, Command> = {
  CONVERT_TO_SLOT: defineCommand('Convert to slot', { refs: layerRefs }, convertFramesToSlots, (it, refs) =>
    layersInComponents(it, refs).some(({ rec }) => rec.type === 'FRAME' && !rec.isSlot),
  ),
  WRAP_IN_NEW_SLOT: defineCommand(
    'Wrap in new slot',
    { refs: layerRefs },
    wrapInNewSlot,
    (it, refs) => layersInOneComponent(it, refs).length > 0,
  ),
  RESET_SLOT: defineCommand('Reset slot', { refs: layerRefs }, (it, _args, refs) => {
    const slot = requireSlot(it, refs)
    // Read before the writes, which clear the value that refers to this frame.
    const { instanceSlotContent } = slot.sharedLayer
    const property = slotPropertyId(slot.sharedLayer.merged.rec)
    if (property) setPropertyValue(it.steps.write!, slot.containingInstance, property, null)
    else writeOverrides(it.steps.write!, slot, { isSlot: undefined, parameterConsumptionMap: undefined })
    if (instanceSlotContent) it.steps.write!.remove(instanceSlotContent)
  }),
  CLEAR_SLOT: defineCommand('Delete contents', { refs: layerRefs }, (it, _args, refs) => {
    const slot = requireSlot(it, refs)
    const { instanceSlotContent } = slot.sharedLayer
    // The frame stays, so the instance keeps its own content, now empty, while a reset brings back
    // the component's. The list is copied because removing nodes can change it during the loop.
    if (instanceSlotContent) for (const node of [...instanceSlotContent.nodes]) it.steps.write!.remove(node)
    else createSlotContent(it, slot, false)
  }),
}
