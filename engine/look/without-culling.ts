import { visibleTransformInParent } from '../doc/layer-tree.ts'
import { hooks, type PaintSettings } from '../hooks.ts'
import { nativeMatrix } from './paints.ts'

/**
 * Returns the same paint settings without culling. Blurs, shadows, repeats and patterns can bring content from outside
 * the painted region into it.
 */
export function withoutCulling(look: PaintSettings): PaintSettings {
  if (look.whole) return look.whole
  const whole: PaintSettings = {
    kit: look.kit,
    instance: look.instance,
    get raster() {
      return look.raster
    },
    view: look.view,
    leaves: look.leaves,
    mediaFrame: look.mediaFrame,
    place: look.place,
    isAway: look.isAway,
    isFar: look.isFar,
    get scale() {
      return look.scale
    },
    child(canvas, layer) {
      canvas.save()
      canvas.concat(nativeMatrix(look.place?.(layer) ?? visibleTransformInParent(layer)))
      hooks.paint(canvas, layer, whole)
      canvas.restore()
    },
  }
  return whole
}
