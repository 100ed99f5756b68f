import { layerRefs } from '../../../src/shared/calls/args.ts'
import { newPropertyName, slotPropertyId } from '../../../src/shared/components/properties.ts'
import type { DefLike } from '../../../src/shared/components/variants.ts'
import { command } from '../../commands/command.ts'
import { wrapInFrame } from '../../commands/structure.ts'
import type { DocNode } from '../../doc/node.ts'
import type { Command } from '../../hooks.ts'
import type { EngineInstance } from '../../instance.ts'
import type { Layer } from '../../layer.ts'
import { InnerLayer, slotOfFilling } from '../inner.ts'
import { definerOf, mainAround } from '../mains.ts'
import { fill } from '../slots.ts'
import { assign, writeEntry } from '../write.ts'
import { nodesOf } from './common.ts'
import { addProperty } from './properties.ts'

/** Returns the layers that are inside a component. Only these can become slots. */
const layersInComponents = (it: EngineInstance, refs: readonly string[]): DocNode[] =>
  nodesOf(it, refs).filter((node) => node.parent && mainAround(node.parent))

/** Converts a frame in a component to a slot. Returns the id of the property that the slot gets. */
export function makeSlot(it: EngineInstance, frame: DocNode): string {
  const definer = definerOf(mainAround(frame)!)
  const name = newPropertyName((definer.rec.componentPropDefs ?? []) as DefLike[], frame.rec.name || 'Slot')
  return addProperty(it, { type: 'SLOT', name, bind: [frame.key] }, [definer.key])[0]!
}

function convertFramesToSlots(it: EngineInstance, _args: unknown, refs: readonly string[]): string[] {
  const frames = layersInComponents(it, refs).filter(({ rec }) => rec.type === 'FRAME' && !rec.isSlot)
  if (!frames.length) it.refuse({ code: 'nothing-to-apply' })
  if (frames.some((frame) => frame.get('stackMode') === 'GRID')) it.refuse({ code: 'grid-slot' })
  for (const frame of frames) makeSlot(it, frame)
  return frames.map(({ key }) => key)
}

/**
 * Returns the layers if they all belong to one component, as a slot can't contain layers of several. Otherwise returns
 * an empty list.
 */
function layersInOneComponent(it: EngineInstance, refs: readonly string[]): DocNode[] {
  const nodes = layersInComponents(it, refs)
  return new Set(nodes.map(mainAround)).size === 1 ? nodes : []
}

function wrapInNewSlot(it: EngineInstance, _args: unknown, refs: readonly string[]): string[] {
  const nodes = layersInOneComponent(it, refs)
  if (!nodes.length) it.refuse({ code: 'nothing-to-apply' })
  const frame = wrapInFrame(it, nodes, { type: 'FRAME', name: 'Slot', frameMaskDisabled: true })
  it.settle()
  makeSlot(it, frame)
  it.select([frame.key])
  return [frame.key]
}

/**
 * Returns the slot that the first id stands for. This can be the id of the slot in the instance, or of the frame with
 * the instance's own content.
 */
function requireSlot(it: EngineInstance, refs: readonly string[]): InnerLayer {
  const layer: Layer | null = it.doc.layer(refs[0] ?? '')
  const slot = layer instanceof InnerLayer ? layer : layer && slotOfFilling(layer as DocNode)
  if (!slot?.sub.merged.rec.isSlot) it.refuse({ code: 'nothing-to-apply' })
  return slot
}

export const slotCommands: Record<string, Command> = {
  CONVERT_TO_SLOT: command('Convert to slot', { refs: layerRefs }, convertFramesToSlots, (it, refs) =>
    layersInComponents(it, refs).some(({ rec }) => rec.type === 'FRAME' && !rec.isSlot),
  ),
  WRAP_IN_NEW_SLOT: command(
    'Wrap in new slot',
    { refs: layerRefs },
    wrapInNewSlot,
    (it, refs) => layersInOneComponent(it, refs).length > 0,
  ),
  RESET_SLOT: command('Reset slot', { refs: layerRefs }, (it, _args, refs) => {
    const slot = requireSlot(it, refs)
    const { filling } = slot.sub
    const property = slotPropertyId(slot.sub.merged.rec)
    if (property) assign(it.steps.write!, slot.holder, property, null)
    else writeEntry(it.steps.write!, slot, { isSlot: undefined, parameterConsumptionMap: undefined })
    if (filling) it.steps.write!.remove(filling)
  }),
  CLEAR_SLOT: command('Delete contents', { refs: layerRefs }, (it, _args, refs) => {
    const slot = requireSlot(it, refs)
    const { filling } = slot.sub
    if (filling) for (const node of [...filling.nodes]) it.steps.write!.remove(node)
    else fill(it, slot, false)
  }),
}
