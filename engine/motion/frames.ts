import type { Canvas } from 'canvaskit-wasm'
import type { EnginePixels, ExportResult, Lacking, MotionFrameOptions } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import { leavePictures, pendingPictures } from '../look/demand.ts'
import { setKit } from '../look/kit.ts'
import { admitPictures } from '../look/pictures.ts'
import { exportNodes, lackingIn, waitsForFont } from '../out/exports.ts'
import { shareExportImages } from '../out/images.ts'
import { drawPixels, pictureLook, pictureSize } from '../out/pixels.ts'
import { shownLayers, shownPaints } from '../out/target.ts'
import { timelineRoot } from './model.ts'
import { passRequests, twinFor } from './twin.ts'

const WHITE = { r: 1, g: 1, b: 1, a: 1 }

/** A design at a time, in its own box on transparent ground; null when it is too large. */
export function renderFrame(
  live: EngineInstance,
  root: string,
  timeUs: number,
  scale: number,
  { allowPending = false, run, film = false, into }: MotionFrameOptions = {},
): (EnginePixels & { lacking?: Lacking }) | 'busy' | null {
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
    const coming = pendingPictures(it, shownPaints([design]), scale)
    const waits = coming > 0 || [...shownLayers([design])].some(waitsForFont)
    passRequests(live, it)
    if (waits) return 'busy'
  }
  // the writers of films and pictures expect sRGB, whatever the document's colours are
  const draw = (canvas: Canvas) => hooks.paint(canvas, design, pictureLook(it, scale))
  const picture = drawPixels(box, width, height, film ? WHITE : null, false, draw, { into })
  const lacking = lackingIn(it, [design])
  return picture && lacking ? { ...picture, lacking } : picture
}

/** Layers in a still format, as they are at a time of the first one's timeline. */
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
