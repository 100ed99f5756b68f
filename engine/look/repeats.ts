import type { Canvas } from 'canvaskit-wasm'
import type { Look } from '../hooks.ts'
import type { Layer } from '../layer.ts'
import { kit } from './kit.ts'
import { paintMasked } from './masks.ts'
import { nativeMatrix } from './paints.ts'
import { contentBox, repeatPlaces } from './repeat-places.ts'
import { wholeLook } from './whole.ts'

/** Paints the children of a repeated group. They are recorded once, and the recording is drawn for each copy. */
export function paintRepeats(canvas: Canvas, layer: Layer, look: Look): void {
  const places = repeatPlaces(contentBox(layer), layer.get('transformModifiers'))
  if (places.length === 1) return paintMasked(canvas, layer.children, look)
  const recorder = new (kit().PictureRecorder)()
  paintMasked(recorder.beginRecording([-1e6, -1e6, 1e6, 1e6]), layer.children, wholeLook(look))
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
