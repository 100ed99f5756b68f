import {
  canContainDesigns,
  isAutoLayoutMode,
  isComponentSet,
  isDesign,
  isGroup,
} from '../../src/shared/document/layer-kinds.ts'
import { boxContains, extendBox, transformedBounds } from '../../src/shared/geometry/matrix.ts'
import { boundingBoxOnPage } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Vector } from '../layer.ts'
import { pageSceneOf } from '../scene/page-scenes.ts'
import type { Write } from '../steps/write.ts'

/**
 * Gap between a top-level frame and its copy, in page units. Also used between a frame and a new component that was
 * created from one of its layers.
 */
export const COPY_GAP = 100
/** Distance between the variants of a component set, and from its edges. In page units. */
export const VARIANT_GAP = 20

/**
 * Whether the children of a layer are arranged freely side by side: in a page, a section, or a component set without
 * auto layout.
 */
export const arrangesChildrenFreely = (parent: DocNode) =>
  canContainDesigns(parent.type) || isSetWithoutAutoLayout(parent)

/**
 * Whether copies of these layers must be placed next to the originals: frames on a page or section, and variants. Other
 * layers are copied in place.
 */
export const shouldPlaceCopiesBeside = (parent: DocNode, layers: readonly DocNode[]) =>
  canContainDesigns(parent.type)
    ? layers.every(isDesign)
    : isSetWithoutAutoLayout(parent) && layers.every(({ type }) => type === 'SYMBOL')

/**
 * Returns how far to move copies into the next free space, in their parent's coordinates. Null for layers that are
 * copied in place.
 */
export function offsetToFreeSpace(
  engine: EngineInstance,
  parent: DocNode,
  layers: readonly DocNode[],
): Vector | null {
  if (!shouldPlaceCopiesBeside(parent, layers)) return null
  if (parent.type === 'CANVAS')
    return { x: horizontalOffsetToFreeSpace(engine, parent, boundsInParent(layers)), y: 0 }
  if (parent.type === 'SECTION')
    return {
      x: distanceToFreeGap(boundsInParent(layers), parent.nodes.map(boxInParent), 'x', COPY_GAP),
      y: 0,
    }
  const box = boundsInParent(layers)
  const others = parent.nodes.map(boxInParent)
  const x = distanceToFreeGap(box, others, 'x', VARIANT_GAP)
  if (box.x + x + box.width + VARIANT_GAP <= parent.size.x) return { x, y: 0 }
  return { x: 0, y: distanceToFreeGap(box, others, 'y', VARIANT_GAP) }
}

/**
 * Returns how far a box must be moved to the right to reach the next free space on the page, where it covers neither
 * its old position nor other layers.
 */
export function horizontalOffsetToFreeSpace(engine: EngineInstance, page: DocNode, box: Box): number {
  const scene = pageSceneOf(engine, page)
  const others: Box[] = []
  const { x, y, width, height } = box
  scene.visitLayersIn({ x: x + width, y, width: Number.POSITIVE_INFINITY, height }, (i) => {
    others.push(boundingBoxOnPage(scene.layers[i]!))
    return 'over'
  })
  return distanceToFreeGap(box, others, 'x', COPY_GAP)
}

/** Enlarges a component set to contain new variants, or a section to contain frames that were added on its right. */
export function growToContain(write: Write, container: DocNode, added: readonly DocNode[]) {
  if (container.type === 'SECTION') return widenSectionsToContain(write, container, added)
  if (!isSetWithoutAutoLayout(container)) return
  const { x, y, width, height } = boundsInParent(added)
  const size = {
    x: Math.max(container.size.x, x + width + VARIANT_GAP),
    y: Math.max(container.size.y, y + height + VARIANT_GAP),
  }
  if (size.x !== container.size.x || size.y !== container.size.y) write.set(container, { size }, true)
}

/** Moves layers that were added to a page into the section below them, as if the user had dropped them there. */
export function moveIntoSections(write: Write, page: DocNode, layers: readonly DocNode[]) {
  const coming = new Set(layers)
  const known = new Map<DocNode, DocNode[]>()
  // cached, because thousands of layers may be added to a page with thousands of sections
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
    const box = boundingBoxOnPage(layer)
    const isUnder = (section: DocNode) => boxContains(boundingBoxOnPage(section), box)
    let home = page
    for (let next = sectionsIn(page).findLast(isUnder); next; next = sectionsIn(next).findLast(isUnder))
      home = next
    if (home !== page) write.move(layer, home, Number.POSITIVE_INFINITY)
  }
}

/**
 * Widens a section to contain its layers, with the same margin on the right as on the left. Does the same for sections
 * around it.
 */
function widenSectionsToContain(write: Write, section: DocNode, layers: readonly DocNode[]) {
  const { x, width } = boundsInParent(layers)
  if (x + width <= section.size.x) return
  const room = Math.max(0, boundsInParent(section.nodes).x)
  write.set(section, { size: { x: x + width + room, y: section.size.y } }, true)
  if (section.parent?.type === 'SECTION') widenSectionsToContain(write, section.parent, [section])
}

export const isSetWithoutAutoLayout = (node: DocNode) =>
  isComponentSet(node) && !isGroup(node) && !isAutoLayoutMode(node.rec.stackMode)

const boxInParent = ({ transform, size }: DocNode): Box => transformedBounds(transform, 0, 0, size.x, size.y)
const boundsInParent = (layers: readonly DocNode[]): Box => layers.map(boxInParent).reduce(extendBox)

/**
 * Returns how far a box must be moved to the right or down to reach the next free space, where it covers neither its
 * old position nor other boxes.
 */
function distanceToFreeGap(box: Box, others: readonly Box[], axis: 'x' | 'y', gap: number): number {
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
