import { invert, multiply, transformPoint } from '../../src/shared/geometry/matrix.ts'
import { groupBy } from '../../src/shared/group-by.ts'
import { clipsChildren, visibleTransformInParent } from '../doc/layer-tree.ts'
import type { DocNode } from '../doc/node.ts'
import { hooks } from '../hooks.ts'
import type { Layer, Matrix } from '../layer.ts'
import { childrenInPaintOrder } from '../layout/paint-order.ts'
import type { PageScene } from './page-scene.ts'

/**
 * Returns the layers at a point of the page, topmost first, including layers inside instances. Hidden, clipped and
 * masked layers are left out. `maxDistance`: the maximum distance between the point and a layer.
 */
export function layersAt(scene: PageScene, x: number, y: number, maxDistance: number): Layer[] {
  const { layers, end, boxes } = scene.upToDate
  const found: number[] = []
  const count = layers.length
  for (let i = 0; i < count; ) {
    const at = i * 4
    if (
      !(
        x >= boxes[at]! - maxDistance &&
        x <= boxes[at + 2]! + maxDistance &&
        y >= boxes[at + 1]! - maxDistance &&
        y <= boxes[at + 3]! + maxDistance
      )
    ) {
      i = end[i]!
      continue
    }
    const layer = layers[i]!
    if (scene.view.outlineHiddenLayers && !layer.get('visible')) {
      i = end[i]!
      continue
    }
    const own = invert(scene.pageMatrixAt(i))
    const p = transformPoint(own, x, y)
    const scale = Math.sqrt(Math.abs(own.m00 * own.m11 - own.m01 * own.m10))
    if (hooks.isPointOnLayer(layer, p.x, p.y, maxDistance * scale)) found.push(i)
    else if (clipsChildren(layer)) {
      i = end[i]!
      continue
    }
    scene.ensureChildrenMeasured(i++)
  }
  const masks = visibleMasksByParent(scene)
  const layersHit: Layer[] = []
  for (let k = found.length - 1; k >= 0; k--) {
    const i = found[k]!
    const layer = layers[i]!
    if (masks.size && isMaskedAway(scene, masks, i, x, y)) continue
    if (layer.type === 'INSTANCE')
      collectHitsInside(layer, scene.pageMatrixAt(i), x, y, maxDistance, layersHit)
    layersHit.push(layer)
  }
  return layersHit
}

/**
 * Returns the visible masks, grouped by their parent's index in the paint order. With these groups, hit testing stays
 * fast on pages with thousands of masks, for example one for each point of a plot.
 */
function visibleMasksByParent({ repaintAreas, layers, parent }: PageScene): Map<number, DocNode[]> {
  const atWork = [...repaintAreas.maskLayers].filter(
    (node) => layers[node.paintIndex] === node && node.get('mask') && node.get('visible'),
  )
  return groupBy(atWork, ({ paintIndex }) => parent[paintIndex]!)
}

/**
 * Whether a layer is invisible at a point of the page, because a mask of the layer or of one of its ancestors doesn't
 * cover that point.
 */
function isMaskedAway(
  scene: PageScene,
  masks: ReadonlyMap<number, readonly DocNode[]>,
  index: number,
  x: number,
  y: number,
): boolean {
  for (let up = index; up >= 0; up = scene.parent[up]!) {
    if (scene.layers[up]!.get('mask')) continue
    let mask = -1
    for (const { paintIndex } of masks.get(scene.parent[up]!) ?? [])
      if (paintIndex > mask && paintIndex < up) mask = paintIndex
    if (mask >= 0 && !isPointOnMask(scene.layers[mask]!, scene.pageMatrixAt(mask), x, y)) return true
  }
  return false
}

/**
 * Adds the layers inside an instance that are at a point of the page to `hitLayers`, topmost first. `pageMatrix`
 * converts from the coordinates of `instance` to those of the page.
 */
function collectHitsInside(
  instance: Layer,
  pageMatrix: Matrix,
  x: number,
  y: number,
  maxDistance: number,
  hitLayers: Layer[],
) {
  const children = childrenInPaintOrder(instance, instance.children)
  for (let i = children.length - 1; i >= 0; i--) {
    const layer = children[i]!
    if (!layer.get('visible')) continue
    const place = multiply(pageMatrix, visibleTransformInParent(layer))
    const own = invert(place)
    const p = transformPoint(own, x, y)
    const scale = Math.sqrt(Math.abs(own.m00 * own.m11 - own.m01 * own.m10))
    const hit = hooks.isPointOnLayer(layer, p.x, p.y, maxDistance * scale)
    if (!hit && clipsChildren(layer)) continue
    const mask = layer.get('mask')
      ? undefined
      : children.slice(0, i).findLast((below) => below.get('mask') && below.get('visible'))
    if (mask && !isPointOnMask(mask, multiply(pageMatrix, visibleTransformInParent(mask)), x, y)) continue
    collectHitsInside(layer, place, x, y, maxDistance, hitLayers)
    if (hit) hitLayers.push(layer)
  }
}

function isPointOnMask(mask: Layer, matrix: Matrix, x: number, y: number): boolean {
  const p = transformPoint(invert(matrix), x, y)
  return hooks.isPointOnLayer(mask, p.x, p.y, 0)
}
