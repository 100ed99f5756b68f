/*
 * Connects the core's hooks to the functions that paint layers, measure them and manage their
 * images. Image data enters through `imageCalls`, and storing it marks the layers that showed the
 * image for redrawing. Once a frame is painted, the step in `hooks.chrome` requests larger
 * versions where the stored pixels don't suffice, which leads to new image data.
 */
import { clipsChildren } from '../doc/layer-tree.ts'
import { E_INVALID, E_MEMORY, IMAGE_DISPLAY_P3, IMAGE_STRAIGHT, OK } from '../engine.ts'
import type { Hooks } from '../hooks.ts'
import { invalidateAnimatedLayers } from './animated-shaders.ts'
import { isLayerHit } from './hit-testing.ts'
import { graphicsLimits } from './image-copies.ts'
import { requestMissingImages } from './image-requests.ts'
import {
  addBlurredPlaceholder,
  addImageBitmap,
  markImageDecoding,
  markImageFailed,
  storeWaitingLargeImages,
} from './images.ts'
import { kitLoaded, setKit } from './kit.ts'
import { paintLayersWithMasks } from './masks.ts'
import { booleanShapeFields, outlineOf } from './outline.ts'
import { drawOutline, paintInOutlineMode } from './outline-mode.ts'
import { ownPaintedBoxOf } from './painted-bounds.ts'
import { paintLayer } from './painter.ts'
import { addImagePlaceholders } from './placeholders.ts'

/** Registers the functions that paint and measure layers with the engine's core. */
export function installPainting(hooks: Hooks): void {
  hooks.paint = (canvas, layer, look) => {
    setKit(look.kit)
    if (look.view.outlines) return paintInOutlineMode(canvas, layer, look)
    paintLayer(canvas, layer, look)
    if (look.view.frameOutlines && clipsChildren(layer)) drawOutline(canvas, layer, false)
  }
  hooks.paintSiblings = paintLayersWithMasks
  hooks.paintedBoxOf = ownPaintedBoxOf
  hooks.outlinePathOf = (layer) => outlineOf(layer).line
  hooks.isPointOnLayer = isLayerHit
  hooks.derivedFieldsOf = booleanShapeFields
  // Runs once per frame, after the layers were painted. Painting has recorded which images the layers use, so images
  // that are missing or too small can be requested now.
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
      // Sizes are compared in device pixels, so zoom and pixel ratio both count: an image 400
      // units long at zoom 1.5 and ratio 2 needs 1200 pixels.
      requestMissingImages(instance, scale, {
        x: left / scale - x / zoom,
        y: top / scale - y / zoom,
        width: (right - left) / scale,
        height: (bottom - top) / scale,
      })
    },
    nextFrame: invalidateAnimatedLayers,
  })
  Object.assign(hooks.calls, imageCalls)
}

export const imageCalls = {
  addImage(engine, hash, bitmap, flags = 0, copies = []) {
    if (!bitmap.width || !bitmap.height) return E_INVALID
    // Images may arrive before the first layer is painted, and `kit()` throws until a module is
    // set.
    if (!kitLoaded()) setKit(engine.kit)
    // Lookups use the lower-case hex from `imageHashToHex`, so a hash stored in upper case would
    // never be found.
    addImageBitmap(hash.toLowerCase(), bitmap, flags, copies)
    // A bitmap of 2000 × 1000 exceeds the limit for large images and is merely queued. A headless
    // engine empties the queue at once, without a limit on count or time.
    if (engine.headless) storeWaitingLargeImages()
    else engine.redraw()
    return OK
  },
  addImageRgba(engine, hash, width, height, premultiplied) {
    // Four bytes per pixel are required, so 32 × 32 needs at least 4096. The negated test also
    // rejects NaN.
    if (!(width > 0 && height > 0) || premultiplied.length < width * height * 4) return E_INVALID
    if (!kitLoaded()) setKit(engine.kit)
    return addBlurredPlaceholder(hash.toLowerCase(), width, height, premultiplied) ? OK : E_MEMORY
  },
  imageDecoding: (_it, hash, isDecoding) => markImageDecoding(hash.toLowerCase(), isDecoding),
  // If decoded pixels are already held, they stay in use and the hash isn't marked as failed.
  imageFailed: (_it, hash) => markImageFailed(hash.toLowerCase()),
  addPlaceholders: addImagePlaceholders,
  imageColorFlags: () => IMAGE_STRAIGHT | IMAGE_DISPLAY_P3,
  maxTextureSize: () => graphicsLimits.mostTexture,
} satisfies Hooks['calls']
