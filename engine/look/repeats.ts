/*
 * Paints a group's children once for each computed transform, by replaying one recording instead
 * of painting the children again.
 */
import type { Canvas } from 'canvaskit-wasm'
import type { PaintSettings } from '../hooks.ts'
import type { Layer } from '../layer.ts'
import { kit } from './kit.ts'
import { paintLayersWithMasks } from './masks.ts'
import { nativeMatrix } from './paints.ts'
import { childrenBoxOf, computeCopyTransforms } from './repeat-transforms.ts'
import { withoutCulling } from './without-culling.ts'

/** Paints the children of a repeated group. They are recorded once, and the recording is drawn for each copy. */
export function paintRepeatedChildren(canvas: Canvas, layer: Layer, settings: PaintSettings): void {
  const places = computeCopyTransforms(childrenBoxOf(layer), layer.get('transformModifiers'))
  // A single place is the identity, as the copy with index 0 isn't moved or turned, so no
  // recording is needed.
  if (places.length === 1) return paintLayersWithMasks(canvas, layer.children, settings)
  const recorder = new (kit().PictureRecorder)()
  // Culling is off because a child outside the view at its original place may be visible in a
  // copy.
  paintLayersWithMasks(
    recorder.beginRecording([-1e6, -1e6, 1e6, 1e6]),
    layer.children,
    withoutCulling(settings),
  )
  const picture = recorder.finishRecordingAsPicture()
  recorder.delete()
  for (const place of places) {
    canvas.save()
    canvas.concat(nativeMatrix(place))
    canvas.drawPicture(picture)
    canvas.restore()
  }
  picture.delete()
}
