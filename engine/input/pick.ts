import { holdsLayers, isFlow, isGroup, isLayer, isSizedByContent } from '../../src/shared/document/kinds.ts'
import { apply, invert } from '../../src/shared/geometry/matrix.ts'
import { chain, isTopDesign, shownKind } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'
import { hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Layer, Vector } from '../layer.ts'
import { sceneOf } from '../scene/scenes.ts'
import type { Write } from '../steps/write.ts'

/** How far around a line a press still counts, in CSS pixels. */
const REACH = 2

/**
 * What a press at a page point means. Clicks take the outermost layer that isn't a mere surround; a double
 * click goes one level down, Mod-click straight to the bottom.
 */
export interface Picked {
  /** From the outermost layer to the deepest, cut at a locked one. */
  chain: readonly Layer[]
}

/** Whether a layer shows: with a design in focus, only what lies in that. */
export const isInFocus = ({ focused }: EngineInstance, layer: Layer): boolean =>
  !focused || chain(layer).includes(focused)

/** What lies at a point of the page and shows, topmost first. */
export function layersUnder(it: EngineInstance, at: Vector, reach: number): Layer[] {
  const { shownPage } = it
  const found = shownPage ? sceneOf(it, shownPage).hits(at.x, at.y, reach) : []
  return it.focused ? found.filter((layer) => isInFocus(it, layer)) : found
}

/** `reach`: how far beside a layer a press still means it, in pixels of the screen. */
export function pick(
  it: EngineInstance,
  at: Vector,
  reach = REACH,
  pass?: (layer: Layer) => boolean,
): Picked | null {
  for (const layer of layersUnder(it, at, reach / it.camera.zoom)) {
    if (pass?.(layer)) continue
    const way = chain(layer)
      .reverse()
      .filter((up) => isLayer(up.node.type))
    const locked = way.findIndex((up) => up.get('locked'))
    if (locked === 0 || (layer.node.type === 'SLICE' && !it.view.showSlices)) continue
    return { chain: locked > 0 ? way.slice(0, locked) : way }
  }
  return null
}

/** What Mod-click means: where a group is empty, the shape that is seen through it. */
export function pickSeen(it: EngineInstance, at: Vector): Picked | null {
  const top = pick(it, at)
  const isGap = (layer: Layer) => isGroup(shownKind(layer))
  if (!top || !isGap(top.chain.at(-1)!)) return top
  const seen = pick(it, at, REACH, isGap)
  return seen && !isOpen(it, seen.chain.at(-1)!) ? seen : top
}

/** Containers one looks through: a click means what lies in them. */
export function isOpen(it: EngineInstance, layer: Layer): boolean {
  const type = layer.node.type
  if (layer.holder || it.posts.has(layer.id)) return false
  if (type === 'SECTION' || layer.get('isStateGroup')) return true
  return type !== 'INSTANCE' && isTopDesign(layer.node) && layer.children.length > 0
}

/** The layer that a plain click takes; null on the bare ground of an open container. */
export function clicked(it: EngineInstance, { chain: way }: Picked): Layer | null {
  if (it.viewer?.inspect) return way.at(-1) ?? null
  // inside an entered group one stays on its level, and on that of what lies around it
  const levels = new Set(
    [...new Set(it.selected.map(({ parent }) => parent))].flatMap(chain).map(({ id }) => id),
  )
  for (let i = way.length - 1; i >= 0; i--)
    if (i > 0 && levels.has(way[i]!.parent!.id) && !isOpen(it, way[i]!)) return way[i]!
  return way.find((layer) => !isOpen(it, layer)) ?? null
}

/** One level below what is selected. */
export function entered(it: EngineInstance, { chain: way }: Picked): Layer | null {
  const selected = new Set(it.selection)
  const at = way.findIndex((layer) => selected.has(layer.id))
  return at < 0 ? null : (way[at + 1] ?? null)
}

/** Where something new goes at a point, in an open step: a slot gets layers of its own by it. */
export function placeAt(it: EngineInstance, at: Vector, drawn?: DocNode): DocNode {
  const moving = new Set(drawn && [drawn.id])
  const found = dropTarget(it, at, moving, true)
  const content = found?.holder && hooks.slotContent(it, found)
  return (content || (found?.holder ? dropTarget(it, at, moving) : found) || it.shownPage) as DocNode
}

/**
 * In a row, a column or a grid a new layer takes its place by where it was put, and may take neighbours into itself.
 */
export function standInFlow(
  it: EngineInstance,
  write: Write,
  node: DocNode,
  at: Vector,
  inside: readonly DocNode[] = [],
) {
  const parent = node.parent!
  const flows = isFlow(parent.get('stackMode'))
  if (flows) it.settle()
  const point = flows && apply(invert(it.doc.pageMatrix(parent)), at.x, at.y)
  const slot = point && hooks.dropSlot(parent, point, [node, ...inside])
  for (const other of inside) write.move(other, node, Number.POSITIVE_INFINITY)
  if (!slot) return
  write.set(node, { stackPositioning: undefined, ...slot.fields })
  write.move(node, parent, slot.index, { keepLocal: true })
}

/**
 * The deepest container under a point that takes dropped and drawn layers, without those to `pass` by; if asked, also a
 * slot of an instance that shows its component's layers still.
 */
export function dropTarget(
  it: EngineInstance,
  at: Vector,
  moving: ReadonlySet<string>,
  slots = false,
  pass?: (layer: Layer) => boolean,
): Layer | null {
  for (const layer of layersUnder(it, at, 0)) {
    if (layer.holder ? !slots || !layer.get('isSlot') : !holdsLayers(layer.node.type)) continue
    if (isSizedByContent(shownKind(layer)) || pass?.(layer)) continue
    const way = chain(layer)
    if (way.some((up) => moving.has(up.id) || up.get('locked') || isCopy(up))) continue
    return layer
  }
  // past the edge of the design in focus it is still that one that people draw in
  return it.focused ?? it.shownPage
}

/** Layers of a library are changed there; what an instance shows of one is its own. */
const isCopy = (layer: Layer) => !layer.holder && !!layer.node.rec.sourceLibraryKey
