import type { Canvas } from 'canvaskit-wasm'
import type { PendingAssets } from '../../src/shared/export/settings.ts'
import type { DocNode } from '../doc/node.ts'
import type { EnginePixels, ExportResult, Lacking, MotionFrameOptions, RecordedFrame } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box } from '../layer.ts'
import { leavePictures } from '../look/demand.ts'
import { setKit } from '../look/kit.ts'
import { admitPictures } from '../look/pictures.ts'
import { awaitedBy, exportNodes, lackingIn } from '../out/exports.ts'
import { shareExportImages } from '../out/images.ts'
import { drawPixels, pictureLook, pictureSize } from '../out/pixels.ts'
import { FILM_GROUND, recordPicture } from '../out/recording.ts'
import { shownPaints } from '../out/target.ts'
import { timelineRoot } from './timeline.ts'
import { passRequests, twinFor } from './twin.ts'

interface PreparedFrame {
  it: EngineInstance
  design: DocNode
  box: Box
  width: number
  height: number
}

/**
 * Shows a design at a time of its timeline, and returns what is needed to draw it. While images or fonts are loading,
 * returns how many. Returns null if there is no such design or its image would be too large.
 */
function prepareFrame(
  live: EngineInstance,
  root: string,
  timeUs: number,
  scale: number,
  { allowPending = false, run, film = false }: MotionFrameOptions,
): PreparedFrame | PendingAssets | null {
  const twin = twinFor(live, root, run ?? null)
  if (!twin || !(scale > 0)) return null
  const { it, design, pose } = twin
  admitPictures()
  setKit(live.kit)
  pose.set({ on: true, root, timeUs, autoKeyframe: false })
  it.settle()
  const box = { x: 0, y: 0, width: design.size.x, height: design.size.y }
  const size = pictureSize(box, scale)
  if (!size) return null
  const [width, height] = [size.width, size.height].map((side) => side + (film ? side % 2 : 0)) as [
    number,
    number,
  ]
  if (allowPending) leavePictures(it, shownPaints([design]))
  else {
    const awaited = awaitedBy(it, [design], scale)
    passRequests(live, it)
    if (awaited) return awaited
  }
  return { it, design, box, width, height }
}

/**
 * Draws a design at a time of its timeline, on a transparent background or, for videos, on white. While images or fonts
 * are loading, returns how many instead. Null if the image would be too large.
 */
export function renderFrame(
  live: EngineInstance,
  root: string,
  timeUs: number,
  scale: number,
  options: MotionFrameOptions = {},
): (EnginePixels & { lacking?: Lacking }) | PendingAssets | null {
  const frame = prepareFrame(live, root, timeUs, scale, options)
  if (!frame || 'coming' in frame) return frame
  const { it, design, box, width, height } = frame
  // Always drawn in sRGB, which encoders of videos and images expect, even if the document uses another colour profile.
  const draw = (canvas: Canvas) => hooks.paint(canvas, design, pictureLook(it, scale))
  const { film, into } = options
  const picture = drawPixels(box, width, height, film ? FILM_GROUND : null, false, draw, { into })
  const lacking = lackingIn(it, [design])
  return picture && lacking ? { ...picture, lacking } : picture
}

/**
 * Records the drawing commands of a video frame, so that a worker thread can paint it. Null for frames with photos:
 * recordings can't contain them.
 */
export function recordFrame(
  live: EngineInstance,
  root: string,
  timeUs: number,
  scale: number,
  run?: number,
): RecordedFrame | null {
  const frame = prepareFrame(live, root, timeUs, scale, { run, film: true, allowPending: true })
  if (!frame || 'coming' in frame) return null
  const { it, design, box, width, height } = frame
  let hasPhotos = false
  const look = Object.defineProperty(pictureLook(it, scale), 'raster', {
    // Only code that draws a photo reads this field, to choose between copies of the photo. So reading it reveals that
    // the frame has photos.
    get() {
      hasPhotos = true
      return true
    },
  })
  const recording = recordPicture(box, width, height, (canvas) => hooks.paint(canvas, design, look))
  const bytes = hasPhotos ? null : (recording.serialize() as RecordedFrame['bytes'] | null)
  recording.delete()
  if (!bytes) return null
  const lacking = lackingIn(it, [design])
  return { bytes, width, height, ...(lacking && { lacking }) }
}

/** Exports layers in a still image format, as they look at a time of the first layer's timeline. */
export function exportAt(
  live: EngineInstance,
  refs: readonly string[],
  settings: Parameters<typeof exportNodes>[2],
  options: { allowPending?: boolean; motionTimeUs: number },
): ExportResult {
  let layer = live.doc.layer(refs[0] ?? '')
  while (layer?.holder) layer = layer.holder
  const design = layer && timelineRoot(layer.node)
  const twin = design && twinFor(live, design.key)
  if (!twin) return exportNodes(live, refs, settings, options)
  const { it, pose } = twin
  pose.set({ on: true, root: design.key, timeUs: options.motionTimeUs, autoKeyframe: false })
  shareExportImages(live, it)
  const result = exportNodes(it, refs, settings, options)
  passRequests(live, it)
  return result
}
