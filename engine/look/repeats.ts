import type { Canvas } from 'canvaskit-wasm'
import type { PaintSettings } from '../hooks.ts'
import type { Layer } from '../layer.ts'
import { kit } from './kit.ts'
import { paintMasked } from './masks.ts'
import { nativeMatrix } from './paints.ts'
import { childrenBoxOf, computeCopyTransforms } from './repeat-transforms.ts'
import { withoutCulling } from './without-culling.ts'

/** Paints the children of a repeated group. They are recorded once, and the recording is drawn for each copy. */
export function paintRepeatedChildren(canvas: Canvas, layer: Layer, look: PaintSettings): void {
  const places = computeCopyTransforms(childrenBoxOf(layer), layer.get('transformModifiers'))
  if (places.length === 1) return paintMasked(canvas, layer.children, look)
  const recorder = new (kit().PictureRecorder)()
  paintMasked(recorder.beginRecording([-1e6, -1e6, 1e6, 1e6]), layer.children, withoutCulling(look))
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
