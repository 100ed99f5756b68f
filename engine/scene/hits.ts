import { apply, invert, multiply } from '../../src/shared/geometry/matrix.ts'
import { groupBy } from '../../src/shared/group-by.ts'
import { clipsChildren, placeWithin } from '../doc/layers.ts'
import type { DocNode } from '../doc/node.ts'
import { hooks } from '../hooks.ts'
import type { Layer, Matrix } from '../layer.ts'
import { paintOrder } from '../layout/order.ts'
import type { PageScene } from './scene.ts'

/**
 * Returns the layers at a point of the page, topmost first, including layers inside instances. Hidden, clipped and
 * masked layers are left out. `reach`: the maximum distance between the point and a layer.
 */
export function layersAt(scene: PageScene, x: number, y: number, reach: number): Layer[] {
  const { layers, end, boxes } = scene.ready
  const found: number[] = []
  const count = layers.length
  for (let i = 0; i < count; ) {
    const at = i * 4
    if (
      !(
        x >= boxes[at]! - reach &&
        x <= boxes[at + 2]! + reach &&
        y >= boxes[at + 1]! - reach &&
        y <= boxes[at + 3]! + reach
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
    const own = invert(scene.matrixOf(i))
    const p = apply(own, x, y)
    const scale = Math.sqrt(Math.abs(own.m00 * own.m11 - own.m01 * own.m10))
    if (hooks.hits(layer, p.x, p.y, reach * scale)) found.push(i)
    else if (clipsChildren(layer)) {
      i = end[i]!
      continue
    }
    scene.lookInside(i++)
  }
  const masks = masksByParent(scene)
  const layersHit: Layer[] = []
  for (let k = found.length - 1; k >= 0; k--) {
    const i = found[k]!
    const layer = layers[i]!
    if (masks.size && isMaskedAway(scene, masks, i, x, y)) continue
    if (layer.type === 'INSTANCE') hitInside(layer, scene.matrixOf(i), x, y, reach, layersHit)
    layersHit.push(layer)
  }
  return layersHit
}

/**
 * Returns the visible masks, grouped by the index of their parent in the paint order. There may be thousands, for
 * example one for each point of a plot.
 */
function masksByParent({ damage, layers, parent }: PageScene): Map<number, DocNode[]> {
  const atWork = [...damage.masks].filter(
    (node) => layers[node.at] === node && node.get('mask') && node.get('visible'),
  )
  return groupBy(atWork, ({ at }) => parent[at]!)
}

/**
 * Whether a layer is invisible at a point of the page, because a mask of the layer or of one of its ancestors doesn't
 * cover that point.
 */
function isMaskedAway(
  scene: PageScene,
  masks: ReadonlyMap<number, readonly DocNode[]>,
  i: number,
  x: number,
  y: number,
): boolean {
  for (let up = i; up >= 0; up = scene.parent[up]!) {
    if (scene.layers[up]!.get('mask')) continue
    let mask = -1
    for (const { at } of masks.get(scene.parent[up]!) ?? []) if (at > mask && at < up) mask = at
    if (mask >= 0 && !covers(scene.layers[mask]!, scene.matrixOf(mask), x, y)) return true
  }
  return false
}

/**
 * Adds the layers inside an instance that are at a point of the page to `found`, topmost first. `matrix` converts from
 * the coordinates of `holder` to those of the page.
 */
function hitInside(holder: Layer, matrix: Matrix, x: number, y: number, reach: number, found: Layer[]) {
  const children = paintOrder(holder, holder.children)
  for (let i = children.length - 1; i >= 0; i--) {
    const layer = children[i]!
    if (!layer.get('visible')) continue
    const place = multiply(matrix, placeWithin(layer))
    const own = invert(place)
    const p = apply(own, x, y)
    const scale = Math.sqrt(Math.abs(own.m00 * own.m11 - own.m01 * own.m10))
    const hit = hooks.hits(layer, p.x, p.y, reach * scale)
    if (!hit && clipsChildren(layer)) continue
    const mask = layer.get('mask')
      ? undefined
      : children.slice(0, i).findLast((below) => below.get('mask') && below.get('visible'))
    if (mask && !covers(mask, multiply(matrix, placeWithin(mask)), x, y)) continue
    hitInside(layer, place, x, y, reach, found)
    if (hit) found.push(layer)
  }
}

function covers(mask: Layer, matrix: Matrix, x: number, y: number): boolean {
  const p = apply(invert(matrix), x, y)
  return hooks.hits(mask, p.x, p.y, 0)
}
