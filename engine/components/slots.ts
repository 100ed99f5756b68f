import { slotProperty } from '../../src/shared/components/properties.ts'
import { multiply } from '../../src/shared/geometry/matrix.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer, Matrix } from '../layer.ts'
import type { Body, Sub } from './body.ts'
import { InnerLayer } from './inner.ts'
import { bodyOfInstance } from './instances.ts'
import { noteFilled } from './rivals.ts'
import { makeStandalone } from './standalone.ts'
import { assign } from './write.ts'

/**
 * Where layers go that are put into a layer: into an instance's slot they come as ordinary layers, and the first one
 * makes the slot's own content out of what the component shows there. Null for anything that isn't a slot.
 */
export function slotTarget(it: EngineInstance, layer: Layer): DocNode | null {
  if (!(layer instanceof InnerLayer)) return null
  const { sub } = layer
  if (!sub.merged.rec.isSlot) return null
  return sub.filling ?? fill(it, layer, true)
}

/** The slot in which a component placed a layer, and the way to it by the places among its neighbours. */
function placeInSlot(layer: Layer): { slot: Layer; way: number[] } | null {
  const way: number[] = []
  for (let up = layer; up.parent instanceof InnerLayer; up = up.parent) {
    way.unshift(up.parent.children.indexOf(up))
    if (up.parent.get('isSlot')) return { slot: up.parent, way }
    if (up.parent.sub.isInstance) return null
  }
  return null
}

/** Layers that components put into slots, as layers of the slots' own; others as they are. */
export function ownInSlots(it: EngineInstance, layers: readonly Layer[]): Layer[] {
  // the first one fills its slot, and ends what that showed
  const places = layers.map(placeInSlot)
  return layers.map((layer, i) => {
    const { slot, way = [] } = places[i] ?? {}
    let own = slot ? slotTarget(it, slot) : null
    for (const at of way) own = own?.nodes[at] ?? null
    return own ?? layer
  })
}

/** Gives a slot a content node of its own, with copies of the layers that it shows or empty. */
export function fill(it: EngineInstance, slot: InnerLayer, copies: boolean): DocNode | null {
  const property = slotProperty(slot.sub.merged.rec)
  if (!property) return null
  const write = it.steps.write!
  const { top, sub } = slot
  const content = write.create(top, {
    type: 'FRAME',
    name: slot.get('name'),
    isSlotContent: true,
    size: slot.laid.size,
    frameMaskDisabled: slot.get('frameMaskDisabled'),
  })
  const made = makeStandalone(write, copies ? (sub.children as Sub[]) : [], content)
  noteFilled(content, slot, made.values())
  assign(write, slot.holder, property, { value: { guidValue: content.guid } })
  it.settle()
  return content
}

/** Layers that fill a slot stand where the slot stands, in the space of the instance that keeps them. */
export function placeFillings(top: DocNode) {
  const body = bodyOfInstance(top)
  if (body) visit(body, null, top)
}

function visit(body: Body, at: Matrix | null, top: DocNode) {
  for (const sub of body.all) {
    const filling = sub.filling
    if (filling?.parent === top) top.doc.place(filling, { size: sub.laid.size, transform: within(sub, at) })
    if (sub.isInstance && sub.inner) visit(sub.inner, within(sub, at), top)
  }
}

function within(sub: Sub, at: Matrix | null): Matrix {
  let matrix = sub.laid.transform
  for (let up = sub.parent; up?.parent; up = up.parent) matrix = multiply(up.laid.transform, matrix)
  return at ? multiply(at, matrix) : matrix
}
