import type { Canvas, SkPicture } from 'canvaskit-wasm'
import type { EnginePixels, RecordedFrame } from '../engine.ts'
import type { Box } from '../layer.ts'
import { kit } from '../look/kit.ts'
import { drawPixels } from './pixels.ts'

/** The white background of videos, which can't be transparent. */
export const VIDEO_BACKGROUND = { r: 1, g: 1, b: 1, a: 1 }

/**
 * Records the drawing library's commands instead of executing them. Painting the recording gives the same pixels as
 * `drawPixels`.
 */
export function recordDrawingCommands(
  box: Box,
  width: number,
  height: number,
  draw: (canvas: Canvas) => void,
): SkPicture {
  const recorder = new (kit().PictureRecorder)()
  const canvas = recorder.beginRecording([0, 0, width, height])
  const sx = width / box.width
  const sy = height / box.height
  canvas.concat([sx, 0, -box.x * sx, 0, sy, -box.y * sy, 0, 0, 1])
  draw(canvas)
  const picture = recorder.finishRecordingAsPicture()
  recorder.delete()
  return picture
}

/** Paints a recorded video frame in a worker thread, without an engine. Returns null if there isn't enough memory. */
export function paintRecordedFrame(
  { bytes, width, height }: RecordedFrame,
  into?: EnginePixels['pixels'],
): EnginePixels | null {
  const picture = kit().MakePicture(bytes)
  if (!picture) return null
  const box = { x: 0, y: 0, width, height }
  const draw = (canvas: Canvas) => canvas.drawPicture(picture)
  const painted = drawPixels(box, width, height, VIDEO_BACKGROUND, false, draw, { into })
  picture.delete()
  return painted
}
