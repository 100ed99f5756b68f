import type { Canvas } from 'canvaskit-wasm'
import type { DocNode } from '../doc/node.ts'
import type { EnginePixels } from '../engine.ts'
import type { PaintSettings } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer } from '../layer.ts'
import { colorSpaceOf, usesDisplayP3 } from '../look/blend.ts'
import { drawAndRequestImages } from '../look/image-requests.ts'
import { storeWaitingLargeImages } from '../look/images.ts'
import { setKit } from '../look/kit.ts'
import { paintLayersWithMasks } from '../look/masks.ts'
import { PlainBoxes } from '../paint/plain-boxes.ts'
import { fontsVersion, isTextStarted, texts } from '../text/texts.ts'
import { measurePaintedBounds } from './painted-bounds.ts'
import {
  type BackgroundColor,
  drawPixels,
  drawPlacedLayers,
  MAX_IMAGE_PIXELS,
  MAX_IMAGE_SIDE,
  pictureLook,
} from './pixels.ts'
import { exportBox } from './target.ts'

const GREY = 245 / 255

/** Returns a page's background colour. It is transparent if the background is hidden. */
export function pageBackgroundOf(page: Layer): BackgroundColor {
  const color = page.get('backgroundColor') ?? { r: GREY, g: GREY, b: GREY, a: 1 }
  const shown = page.get('backgroundEnabled') ?? true
  return { ...color, a: shown ? (page.get('backgroundOpacity') ?? 1) * color.a : 0 }
}

const findPage = (instance: EngineInstance, ref: string | undefined): DocNode | null => {
  if (!ref) return instance.page
  const node = instance.doc.node(ref)
  return node?.type === 'CANVAS' ? node : null
}

function prepareThumbnail(instance: EngineInstance): void {
  storeWaitingLargeImages()
  instance.updateDerivedState()
  setKit(instance.kit)
}

let plainBoxes: PlainBoxes | null = null

/**
 * Returns the paint settings for thumbnails. Layers smaller than a pixel are simplified, as on the canvas when zoomed
 * out.
 */
function thumbnailPaintSettings(instance: EngineInstance, root: Layer, scale: number): PaintSettings {
  const boxes = (plainBoxes ??= new PlainBoxes(instance.kit))
  boxes.space = colorSpaceOf(root)
  const look = pictureLook(instance, scale, (canvas, layer) => {
    if (!boxes.drawIfPlain(canvas, layer) && !boxes.drawIfTiny(canvas, layer, scale))
      drawPlacedLayers(canvas, look, [{ layer, matrix: layer.laid.transform }])
  })
  return look
}

export function paintPageContent(canvas: Canvas, instance: EngineInstance, page: Layer, scale: number): void {
  paintLayersWithMasks(canvas, page.children, pictureLook(instance, scale))
}

/** Draws a whole page, at most `maxWidth` wide and `maxHeight` high. Null if the page has no visible content. */
export function drawPageThumbnail(
  instance: EngineInstance,
  pageId: string | undefined,
  maxWidth: number,
  maxHeight = maxWidth,
): EnginePixels | null {
  prepareThumbnail(instance)
  const page = findPage(instance, pageId)
  if (!page) return null
  const [width, height] = [maxWidth, maxHeight].map((size) =>
    Math.min(MAX_IMAGE_SIDE, Math.max(1, Math.round(size))),
  ) as [number, number]
  const shown = page.children.filter((l) => l.get('visible'))
  const box = exportBox(
    shown.map((layer) => ({ layer, matrix: layer.laid.transform })),
    false,
  )
  return box && drawRegionAtScale(instance, page, box, Math.min(width / box.width, height / box.height))
}

const drawRegionAtScale = (
  instance: EngineInstance,
  page: DocNode,
  box: Box,
  scale: number,
): EnginePixels | null =>
  drawRegion(
    instance,
    page,
    box,
    Math.max(1, Math.round(box.width * scale)),
    Math.max(1, Math.round(box.height * scale)),
    true,
  )

export function regionPixels(
  instance: EngineInstance,
  options: { page?: string; x: number; y: number; w: number; h: number; width: number; height: number },
): EnginePixels | null {
  prepareThumbnail(instance)
  const page = findPage(instance, options.page)
  const { x, y, w, h } = options
  if (!page || !(w > 0 && h > 0)) return null
  const width = Math.max(1, Math.round(options.width))
  const height = Math.max(1, Math.round(options.height))
  if (width > MAX_IMAGE_SIDE || height > MAX_IMAGE_SIDE || width * height > MAX_IMAGE_PIXELS) return null
  return drawRegion(instance, page, { x, y, width: w, height: h }, width, height)
}

function drawRegion(
  instance: EngineInstance,
  page: DocNode,
  box: Box,
  width: number,
  height: number,
  isThumbnail = false,
): EnginePixels | null {
  const scale = width / box.width
  const look = isThumbnail ? thumbnailPaintSettings(instance, page, scale) : pictureLook(instance, scale)
  return drawPixels(box, width, height, pageBackgroundOf(page), usesDisplayP3(page), (canvas) =>
    drawAndRequestImages(instance, scale, () => paintLayersWithMasks(canvas, page.children, look)),
  )
}

/** Maximum size of the cached layer thumbnails, in bytes. The oldest are removed first. */
const MAX_CACHED_BYTES = 16 * 1024 * 1024
interface CachedThumbnail {
  rev: number
  fontsVersion: number
  /** Whether fonts were still loading when the thumbnail was drawn. */
  isBeforeFonts: boolean
  pixels: EnginePixels
}
const cachedThumbnails = new WeakMap<EngineInstance, Map<string, CachedThumbnail>>()
const cachedBytes = new WeakMap<EngineInstance, number>()

/**
 * Draws a layer on a transparent background. Its longer side is `maxSize` pixels, but small layers are enlarged at most
 * four times. The result is cached until the layer changes or a font loads.
 */
export function getLayerThumbnail(
  instance: EngineInstance,
  layerId: string,
  maxSize: number,
): EnginePixels | null {
  prepareThumbnail(instance)
  const layer = instance.doc.layer(layerId)
  if (!layer || layer.get('type') === 'DOCUMENT') return null
  if (layer.get('type') === 'CANVAS') return drawPageThumbnail(instance, layerId, maxSize)
  const size = Math.min(MAX_IMAGE_SIDE, Math.max(1, Math.round(maxSize)))
  let own = cachedThumbnails.get(instance)
  if (!own) cachedThumbnails.set(instance, (own = new Map()))
  const key = `${layerId} ${size}`
  const known = own.get(key)
  if (known?.rev === layer.rev && known.fontsVersion === fontsVersion()) return known.pixels
  const identity = { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 }
  const box = exportBox([{ layer, matrix: identity }], false) ?? measurePaintedBounds(layer, identity)
  if (!box) return null
  const scale = Math.min(4, size / Math.max(box.width, box.height))
  const width = Math.max(1, Math.round(box.width * scale))
  const height = Math.max(1, Math.round(box.height * scale))
  const pixels = drawPixels(box, width, height, null, usesDisplayP3(layer.node), (canvas) =>
    drawAndRequestImages(instance, scale, () =>
      drawPlacedLayers(canvas, thumbnailPaintSettings(instance, layer, scale), [{ layer, matrix: identity }]),
    ),
  )
  if (!pixels) return null
  let bytes = (cachedBytes.get(instance) ?? 0) + pixels.pixels.length - (known?.pixels.pixels.length ?? 0)
  own.delete(key)
  own.set(key, { rev: layer.rev, fontsVersion: fontsVersion(), isBeforeFonts: isFontRequested(), pixels })
  for (const [oldest, entry] of own) {
    if (bytes <= MAX_CACHED_BYTES || oldest === key) break
    own.delete(oldest)
    bytes -= entry.pixels.pixels.length
  }
  cachedBytes.set(instance, bytes)
  return pixels
}

const isFontRequested = () => isTextStarted() && texts().fonts.isWaiting

/**
 * Reports the layers whose thumbnails were drawn before all fonts had loaded, so that the page requests them again.
 * Waits for the last font, so that each thumbnail is redrawn only once.
 */
export function reportThumbnailsWithoutFonts(instance: EngineInstance): void {
  if (isFontRequested()) return
  for (const [key, thumbnail] of cachedThumbnails.get(instance) ?? []) {
    if (!thumbnail.isBeforeFonts) continue
    thumbnail.isBeforeFonts = false
    const layer = instance.doc.layer(key.split(' ')[0])
    if (layer) instance.doc.markForRedraw(layer)
  }
}
