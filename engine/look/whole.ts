import { placeWithin } from '../doc/layers.ts'
import { hooks, type Look } from '../hooks.ts'
import { nativeMatrix } from './paints.ts'

/**
 * The same look without its bounds: children outside the region that is being painted are painted too. Blurs,
 * shadows, repeats and patterns bring into view what lies beside it.
 */
export function wholeLook(look: Look): Look {
  if (look.whole) return look.whole
  const whole: Look = {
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
      canvas.concat(nativeMatrix(look.place?.(layer) ?? placeWithin(layer)))
      hooks.paint(canvas, layer, whole)
      canvas.restore()
    },
  }
  return whole
}
