/*
 * Plugs layer painting, measuring and hit testing into the core's hooks, along with the calls
 * through which images are handed over. `installLook` sets the hook functions, adds a per-frame
 * step that passes on the visible part of the page, and merges `pictureCalls` into the core's
 * calls. Painting and the image calls share one drawing module, so whichever runs first has to set
 * it.
 */
import { clipsChildren } from '../doc/layers.ts'
import { E_INVALID, E_MEMORY, IMAGE_DISPLAY_P3, IMAGE_STRAIGHT, OK } from '../engine.ts'
import type { Hooks } from '../hooks.ts'
import { drawnBox } from './bounds.ts'
import { graphics } from './copies.ts'
import { followDemand } from './demand.ts'
import { hitsLayer } from './hits.ts'
import { kitLoaded, setKit } from './kit.ts'
import { paintMasked } from './masks.ts'
import { nextMove } from './moving.ts'
import { joinedShape, outline } from './outline.ts'
import { drawOutline, paintOutlines } from './outlines.ts'
import { paintLayer } from './painter.ts'
import { addBitmap, addPlaceholder, admitPictures, markDecoding, markFailed } from './pictures.ts'
import { addPlaceholders } from './placeholders.ts'

/** Connects the painting of layers to the engine's core. */
export function installLook(hooks: Hooks): void {
  hooks.paint = (canvas, layer, look) => {
    setKit(look.kit)
    // Outline mode replaces normal painting completely. Otherwise the frame outline is drawn after
    // the layer, so that the layer's own content can't cover it.
    if (look.view.outlines) return paintOutlines(canvas, layer, look)
    paintLayer(canvas, layer, look)
    if (look.view.frameOutlines && clipsChildren(layer)) drawOutline(canvas, layer, false)
  }
  hooks.paintSiblings = paintMasked
  hooks.drawnBox = drawnBox
  hooks.outline = (layer) => outline(layer).line
  hooks.hits = hitsLayer
  hooks.derived = joinedShape
  // Runs once per frame, after the layers were painted. It then knows which images were used, and requests those that
  // are missing or too small.
  hooks.chrome.push({
    name: 'pictures',
    order: -1,
    draw({ instance, ratio, canvas }) {
      const { x, y, zoom } = instance.camera
      const [left, top, right, bottom] = canvas.getDeviceClipBounds() as unknown as [
        number,
        number,
        number,
        number,
      ]
      const scale = zoom * ratio
      // Converts the clip from device pixels to page units and takes out the camera offset. With
      // zoom 2, ratio 2 and x 100, the scale is 4: device pixel 0 lies at 0 / 4 − 100 / 2 = −50,
      // and 800 pixels span 200 units.
      followDemand(instance, scale, {
        x: left / scale - x / zoom,
        y: top / scale - y / zoom,
        width: (right - left) / scale,
        height: (bottom - top) / scale,
      })
    },
    nextFrame: nextMove,
  })
  Object.assign(hooks.calls, pictureCalls)
}

export const pictureCalls = {
  addImage(it, hash, bitmap, flags = 0, copies = []) {
    // A closed bitmap reports 0 for both sides, so it is refused here.
    if (!bitmap.width || !bitmap.height) return E_INVALID
    if (!kitLoaded()) setKit(it.kit)
    addBitmap(hash.toLowerCase(), bitmap, flags, copies)
    if (it.headless) admitPictures()
    else it.redraw()
    return OK
  },
  addImageRgba(it, hash, width, height, premultiplied) {
    if (!(width > 0 && height > 0) || premultiplied.length < width * height * 4) return E_INVALID
    if (!kitLoaded()) setKit(it.kit)
    return addPlaceholder(hash.toLowerCase(), width, height, premultiplied) ? OK : E_MEMORY
  },
  imageDecoding: (_it, hash, isDecoding) => markDecoding(hash.toLowerCase(), isDecoding),
  imageFailed: (_it, hash) => markFailed(hash.toLowerCase()),
  addPlaceholders,
  imageColorFlags: () => IMAGE_STRAIGHT | IMAGE_DISPLAY_P3,
  maxTextureSize: () => graphics.mostTexture,
} satisfies Hooks['calls']
