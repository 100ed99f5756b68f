/*
 * Paints a list of siblings in which masks limit what is seen of the layers after them. An outline
 * mask becomes a clip path. Any other mask is painted over the finished group with a blend mode
 * that keeps the group only where the mask has alpha. Masked layers go through the same painting
 * function again, but contain no visible mask, so this nests only once per list.
 */
import type { Canvas } from 'canvaskit-wasm'
import { transformedBounds } from '../../src/shared/geometry/matrix.ts'
import { transformPath } from '../../src/shared/look/path-data.ts'
import { visibleTransformInParent } from '../doc/layer-tree.ts'
import type { PaintSettings } from '../hooks.ts'
import type { Layer } from '../layer.ts'
import { clipPath } from './draw-shapes.ts'
import { kit } from './kit.ts'
import { drawOutline } from './outline-mode.ts'
import { paintedBoundsOf } from './painted-bounds.ts'
import { nativeMatrix } from './paints.ts'
import { fillAndStrokeArea } from './stroke.ts'

/**
 * Paints siblings, back to front. A mask itself isn't painted. The siblings in front of it, up to the next mask, are
 * visible only where the mask is.
 */
export function paintLayersWithMasks(
  canvas: Canvas,
  layers: readonly Layer[],
  settings: PaintSettings,
): void {
  let i = 0
  while (i < layers.length) {
    const layer = layers[i++]
    if (!layer.get('visible')) continue
    if (!layer.get('mask')) {
      settings.child(canvas, layer)
      continue
    }
    const shown: Layer[] = []
    // A hidden mask doesn't end the run: in mask A, x, hidden mask B, y, both x and y are seen
    // through A.
    while (i < layers.length && !(layers[i].get('mask') && layers[i].get('visible'))) shown.push(layers[i++])
    paintThroughMask(canvas, layer, shown, settings)
    if (settings.view.maskOutlines) {
      canvas.save()
      canvas.concat(nativeMatrix(visibleTransformInParent(layer)))
      drawOutline(canvas, layer, false)
      canvas.restore()
    }
  }
}

function paintThroughMask(
  canvas: Canvas,
  mask: Layer,
  maskedLayers: readonly Layer[],
  settings: PaintSettings,
): void {
  if (maskedLayers.length === 0) return
  const type = mask.get('maskType') ?? 'ALPHA'
  // in a running prototype, the mask may be animated (`standIn`) or scrolled (`place`)
  const stand = settings.standIn?.(mask)
  const seen = stand ?? mask
  const place = stand?.laid.transform ?? settings.place?.(mask) ?? visibleTransformInParent(mask)
  canvas.save()
  if (type === 'OUTLINE') {
    clipPath(canvas, transformPath(fillAndStrokeArea(seen), place))
    paintLayersWithMasks(canvas, maskedLayers, settings)
    canvas.restore()
    return
  }
  const module = kit()
  const b = paintedBoundsOf(seen)
  const box = transformedBounds(place, b.x, b.y, b.width, b.height)
  const rect = [box.x, box.y, box.x + box.width, box.y + box.height]
  canvas.clipRect(rect, module.ClipOp.Intersect, false)
  canvas.saveLayer(undefined, rect)
  paintLayersWithMasks(canvas, maskedLayers, settings)
  const cut = new module.Paint()
  // DstIn multiplies what is already painted by the alpha of the mask.
  cut.setBlendMode(module.BlendMode.DstIn)
  // Turns brightness into alpha, so that white shows the layers and black hides them.
  const luma = type === 'LUMINANCE' ? module.ColorFilter.MakeLuma() : null
  if (luma) cut.setColorFilter(luma)
  canvas.saveLayer(cut, rect)
  settings.child(canvas, mask)
  // This applies the mask to the group. The next call puts the group on the canvas, and the last
  // one removes the clip.
  canvas.restore()
  canvas.restore()
  canvas.restore()
  cut.delete()
  luma?.delete()
}
