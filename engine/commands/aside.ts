import { holdsDesigns, isComponentSet, isDesign, isFlow, isGroup } from '../../src/shared/document/kinds.ts'
import { boundsOf, contains, union } from '../../src/shared/geometry/matrix.ts'
import { layerBox } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Vector } from '../layer.ts'
import { sceneOf } from '../scene/scenes.ts'
import type { Write } from '../steps/write.ts'

/** Between a top frame and its copy, or the component that was made of something in it. */
export const BESIDE = 100
/** Room around the variants of a set, and between them. */
export const VARIANT_GAP = 20

/** Pages, sections, and sets whose variants lie where they were put. */
export const showsApart = (parent: DocNode) => holdsDesigns(parent.type) || isLooseSet(parent)

/** Frames of a page or section and variants are seen side by side; copies of other layers lie on them. */
export const standApart = (parent: DocNode, layers: readonly DocNode[]) =>
  holdsDesigns(parent.type)
    ? layers.every(isDesign)
    : isLooseSet(parent) && layers.every(({ type }) => type === 'SYMBOL')

/** How far copies go to the next free place, in their parent's space; null for those that don't stand apart. */
export function stepAside(it: EngineInstance, parent: DocNode, layers: readonly DocNode[]): Vector | null {
  if (!standApart(parent, layers)) return null
  if (parent.type === 'CANVAS') return { x: stepOnPage(it, parent, around(layers)), y: 0 }
  if (parent.type === 'SECTION')
    return { x: freeStep(around(layers), parent.nodes.map(boxIn), 'x', BESIDE), y: 0 }
  const box = around(layers)
  const others = parent.nodes.map(boxIn)
  const x = freeStep(box, others, 'x', VARIANT_GAP)
  if (box.x + x + box.width + VARIANT_GAP <= parent.size.x) return { x, y: 0 }
  return { x: 0, y: freeStep(box, others, 'y', VARIANT_GAP) }
}

/** How far a box on a page has to go to the right until it lies beside itself and all that is there. */
export function stepOnPage(it: EngineInstance, page: DocNode, box: Box): number {
  const scene = sceneOf(it, page)
  const others: Box[] = []
  const { x, y, width, height } = box
  scene.walk({ x: x + width, y, width: Number.POSITIVE_INFINITY, height }, (i) => {
    others.push(layerBox(scene.layers[i]!))
    return 'over'
  })
  return freeStep(box, others, 'x', BESIDE)
}

/** Lets a component set reach around variants that came to it, and a section around frames on its right. */
export function makeRoom(write: Write, set: DocNode, variants: readonly DocNode[]) {
  if (set.type === 'SECTION') return widen(write, set, variants)
  if (!isLooseSet(set)) return
  const { x, y, width, height } = around(variants)
  const size = {
    x: Math.max(set.size.x, x + width + VARIANT_GAP),
    y: Math.max(set.size.y, y + height + VARIANT_GAP),
  }
  if (size.x !== set.size.x || size.y !== set.size.y) write.set(set, { size }, true)
}

/** Layers that came to a page go into the section that they lie on, as if they had been dropped there. */
export function joinSections(write: Write, page: DocNode, layers: readonly DocNode[]) {
  const coming = new Set(layers)
  const known = new Map<DocNode, DocNode[]>()
  // looked up once: thousands of layers may come to a page of thousands
  const sectionsIn = (parent: DocNode) => {
    let sections = known.get(parent)
    if (!sections) {
      sections = parent.nodes.filter(
        (each) => each.type === 'SECTION' && each.get('visible') && !each.get('locked') && !coming.has(each),
      )
      known.set(parent, sections)
    }
    return sections
  }
  for (const layer of layers) {
    const box = layerBox(layer)
    const isUnder = (section: DocNode) => contains(layerBox(section), box)
    let home = page
    for (let next = sectionsIn(page).findLast(isUnder); next; next = sectionsIn(next).findLast(isUnder))
      home = next
    if (home !== page) write.move(layer, home, Number.POSITIVE_INFINITY)
  }
}

/** Leaves as much room on a section's right as there is on its left. */
function widen(write: Write, section: DocNode, layers: readonly DocNode[]) {
  const { x, width } = around(layers)
  if (x + width <= section.size.x) return
  const room = Math.max(0, around(section.nodes).x)
  write.set(section, { size: { x: x + width + room, y: section.size.y } }, true)
  if (section.parent?.type === 'SECTION') widen(write, section.parent, [section])
}

export const isLooseSet = (node: DocNode) =>
  isComponentSet(node) && !isGroup(node) && !isFlow(node.rec.stackMode)

const boxIn = ({ transform, size }: DocNode): Box => boundsOf(transform, 0, 0, size.x, size.y)
const around = (layers: readonly DocNode[]): Box => layers.map(boxIn).reduce(union)

/** How far a box has to go to the right, or down, until it lies beside itself and all others. */
function freeStep(box: Box, others: readonly Box[], axis: 'x' | 'y', gap: number): number {
  const [side, across, breadth] =
    axis === 'x' ? (['width', 'y', 'height'] as const) : (['height', 'x', 'width'] as const)
  const inWay = others
    .filter((o) => o[across] < box[across] + box[breadth] && o[across] + o[breadth] > box[across])
    .sort((a, b) => a[axis] - b[axis])
  let at = box[axis] + box[side] + gap
  for (const other of inWay) {
    if (other[axis] >= at + box[side] + gap) break
    at = Math.max(at, other[axis] + other[side] + gap)
  }
  return at - box[axis]
}
