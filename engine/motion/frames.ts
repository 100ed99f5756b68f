import type { Canvas } from 'canvaskit-wasm'
import type { PendingAssets } from '../../src/shared/export/settings.ts'
import type { DocNode } from '../doc/node.ts'
import type {
  EnginePixels,
  ExportResult,
  MissingContent,
  MotionFrameOptions,
  RecordedFrame,
} from '../engine.ts'
import { countMissingResources, exportNodes, requestPendingAssets } from '../export/exports.ts'
import { shareExportImages } from '../export/images.ts'
import { drawPixels, imageSizeOf, pictureLook } from '../export/pixels.ts'
import { recordDrawingCommands, VIDEO_BACKGROUND } from '../export/recording.ts'
import { visiblePaintsIn } from '../export/target.ts'
import { hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box } from '../layer.ts'
import { giveUpOnImages } from '../look/image-requests.ts'
import { storeWaitingLargeImages } from '../look/images.ts'
import { setKit } from '../look/kit.ts'
import { forwardRequests, getOrCreateExportEngine } from './export-engine.ts'
import { timelineFrameOf } from './timeline.ts'

interface PreparedFrame {
  it: EngineInstance
  design: DocNode
  box: Box
  width: number
  height: number
}

/**
 * Moves a design to a time of its timeline, and returns the data that is needed to draw it. While images or fonts are
 * still loading, returns their number instead. Returns null if there is no such design or its image would be too large.
 */
function prepareFrame(
  editedEngine: EngineInstance,
  rootId: string,
  timeUs: number,
  scale: number,
  { allowPending = false, run, film = false }: MotionFrameOptions,
): PreparedFrame | PendingAssets | null {
  const twin = getOrCreateExportEngine(editedEngine, rootId, run ?? null)
  if (!twin || !(scale > 0)) return null
  const { it, design, pose } = twin
  storeWaitingLargeImages()
  setKit(editedEngine.kit)
  pose.setView({ on: true, root: rootId, timeUs, autoKeyframe: false })
  it.updateDerivedState()
  const box = { x: 0, y: 0, width: design.size.x, height: design.size.y }
  const size = imageSizeOf(box, scale)
  if (!size) return null
  const [width, height] = [size.width, size.height].map((side) => side + (film ? side % 2 : 0)) as [
    number,
    number,
  ]
  if (allowPending) giveUpOnImages(it, visiblePaintsIn([design]))
  else {
    const awaited = requestPendingAssets(it, [design], scale)
    forwardRequests(editedEngine, it)
    if (awaited) return awaited
  }
  return { it, design, box, width, height }
}

/**
 * Draws a design at a time of its timeline, on a transparent background or, for videos, on white. While images or fonts
 * are still loading, returns their number instead. Returns null if the image would be too large.
 */
export function renderFrame(
  editedEngine: EngineInstance,
  rootId: string,
  timeUs: number,
  scale: number,
  options: MotionFrameOptions = {},
): (EnginePixels & { lacking?: MissingContent }) | PendingAssets | null {
  const frame = prepareFrame(editedEngine, rootId, timeUs, scale, options)
  if (!frame || 'coming' in frame) return frame
  const { it, design, box, width, height } = frame
  // Always drawn in sRGB, which encoders of videos and images expect, even if the document uses another colour profile.
  const draw = (canvas: Canvas) => hooks.paint(canvas, design, pictureLook(it, scale))
  const { film, into } = options
  const picture = drawPixels(box, width, height, film ? VIDEO_BACKGROUND : null, false, draw, { into })
  const lacking = countMissingResources(it, [design])
  return picture && lacking ? { ...picture, lacking } : picture
}

/**
 * Records the drawing commands of a video frame, so that a worker thread can paint it. Null for frames with photos:
 * recordings can't contain them.
 */
export function recordFrame(
  editedEngine: EngineInstance,
  rootId: string,
  timeUs: number,
  scale: number,
  exportId?: number,
): RecordedFrame | null {
  const frame = prepareFrame(editedEngine, rootId, timeUs, scale, {
    run: exportId,
    film: true,
    allowPending: true,
  })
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
  const recording = recordDrawingCommands(box, width, height, (canvas) => hooks.paint(canvas, design, look))
  const bytes = hasPhotos ? null : (recording.serialize() as RecordedFrame['bytes'] | null)
  recording.delete()
  if (!bytes) return null
  const lacking = countMissingResources(it, [design])
  return { bytes, width, height, ...(lacking && { lacking }) }
}

/** Exports layers in a still image format, as they look at a time of the first layer's timeline. */
export function exportNodesAtTime(
  editedEngine: EngineInstance,
  layerIds: readonly string[],
  settings: Parameters<typeof exportNodes>[2],
  options: { allowPending?: boolean; motionTimeUs: number },
): ExportResult {
  let layer = editedEngine.doc.layer(layerIds[0] ?? '')
  while (layer?.containingInstance) layer = layer.containingInstance
  const design = layer && timelineFrameOf(layer.node)
  const twin = design && getOrCreateExportEngine(editedEngine, design.key)
  if (!twin) return exportNodes(editedEngine, layerIds, settings, options)
  const { it, pose } = twin
  pose.setView({ on: true, root: design.key, timeUs: options.motionTimeUs, autoKeyframe: false })
  shareExportImages(editedEngine, it)
  const result = exportNodes(it, layerIds, settings, options)
  forwardRequests(editedEngine, it)
  return result
}
