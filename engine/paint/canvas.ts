import type { Canvas, Surface } from 'canvaskit-wasm'
import { pageColorToShow } from '../../src/shared/design/page-color.ts'
import { DEFAULT_PAGE_COLOR } from '../../src/shared/document/index.ts'
import { boxContains, expandBox } from '../../src/shared/geometry/matrix.ts'
import { cacheLimitFor } from '../cache-limits.ts'
import { CanvasPen } from '../chrome/pen.ts'
import { PointerImages } from '../chrome/pointer-images.ts'
import { TextImages } from '../chrome/text-images.ts'
import type { CanvasView } from '../core-interfaces.ts'
import type { DocumentChanges } from '../doc/doc.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineStats } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Layer } from '../layer.ts'
import { colorSpaceOf, usesDisplayP3 } from '../look/blend.ts'
import { countImageCopies, freeUnusedCopies } from '../look/image-copies.ts'
import { areLargeImagesWaiting, decodedImageBytes, storeWaitingLargeImages } from '../look/images.ts'
import { kit } from '../look/kit.ts'
import { countCreatedOutlines } from '../look/outline.ts'
import { pageSceneOf } from '../scene/page-scenes.ts'
import { DirectPainter } from './direct-painter.ts'
import { DragImage } from './drag-image.ts'
import type { MediaElement } from './media-frames.ts'
import type { WritablePixels } from './memory-drawing.ts'
import { PagePainter, pageToCanvasMatrix } from './page-painter.ts'
import { GpuSurfaces, MemorySurfaces, type Surfaces } from './surfaces.ts'
import { TILE_SIZE } from './tile-grid.ts'
import { MAX_MARGIN, TilePainter } from './tile-painter.ts'
import { type PageView, pageToCanvas, TileCache } from './tiles.ts'

/**
 * Views with fewer layers than this are repainted in each frame. That is cheaper than caching their pixels in tiles.
 */
const DIRECT_LAYERS = 300
/** Milliseconds per frame for painting missing tiles. */
const TILE_MS = 32
/** Milliseconds per frame for painting missing tiles during a drag, so that the drag stays smooth. */
const TILE_MS_DURING_DRAG = 8
/** Milliseconds per frame for painting the surroundings of the view, while nothing moves. */
const SURROUND_MS = 8
/** Milliseconds per frame for transferring newly decoded images to the drawing library. */
const NEW_IMAGES_MS = 24
/**
 * Milliseconds after the last zoom change before tiles are painted at the new scale. Until then, the old pixels are
 * shown scaled.
 */
const ZOOM_REST_MS = 80
/**
 * If a frame of a drag takes longer than this many milliseconds, the rest of the drag moves an image of the layers
 * instead of repainting them.
 */
const SLOW_FRAME_MS = 100
/** Milliseconds that the pointer has to rest in a slow drag before the layers are painted again. */
const DRAG_REST_MS = 120
/** Drags of more layers than this always move an image of the layers instead of repainting them. */
const MAX_REPAINTED_LAYERS = 1500
/** Like `MAX_REPAINTED_LAYERS`, for painting with the processor instead of the graphics card. */
const MAX_REPAINTED_LAYERS_SOFTWARE = 400
/** Milliseconds per frame for painting the image of the dragged layers. */
const DRAG_IMAGE_MS = 16
/**
 * A zoom change by at least this factor in one frame is a jump, for example "Zoom to fit", and not part of a gesture.
 */
const ZOOM_JUMP = 1.9
/** Cached pixels and recorded drawings are released after this many milliseconds without use. */
const UNUSED_MS = 30_000
/** Zoom changes that follow each other within this many milliseconds belong to one gesture. */
const GESTURE_MS = 150

/** What a running prototype needs to draw a frame: the canvas, its surfaces and the painter. */
export interface StageFrame {
  readonly canvas: Canvas
  readonly surface: Surface
  /** Null when the frame is only drawn to read its pixels, not to be shown. */
  readonly surfaces: Surfaces | null
  readonly painter: PagePainter
}

/** Draws a running prototype on the canvas instead of the page. */
export interface CanvasStage {
  /**
   * Draws a frame. Returns the part of the canvas that changed, in device pixels, or null if all of it may have
   * changed.
   */
  draw(frame: StageFrame): Box | null
  /** Releases cached pixels that weren't used since the given time. */
  releaseUnused(since: number): void
  /** Releases everything that depends on the drawing surfaces. Called before the surfaces are destroyed. */
  end(): void
}

/**
 * Paints the visible canvas: the page, partly from cached tiles, and the editor's overlays such as selection outlines.
 */
export class CanvasPainter implements CanvasView {
  element: HTMLCanvasElement
  readonly painter: PagePainter
  readonly pen: CanvasPen
  unfinished = false
  /**
   * Paints the surroundings of the view while nothing moves. Receives the time at which to stop, and returns whether
   * everything is painted. Null when nothing is left to paint.
   */
  #paintSurroundings: ((until: number) => boolean) | null = null
  stage: CanvasStage | null = null
  #surfaces: Surfaces | null = null
  #surface: Surface | null = null
  /** The canvas of `#surface`, kept because each `getCanvas()` call creates another object. */
  #canvas: Canvas | null = null
  #tiles: TileCache | null = null
  /** Whether the surfaces use the Display P3 colour space. */
  #usesDisplayP3 = false
  /** Whether the document has been loaded but not drawn yet. */
  #isFirstFrame = false
  #zoom = 0
  #lastZoomChange = Number.NEGATIVE_INFINITY
  #isZooming = false
  /** Time when something on the page last changed its appearance. */
  #lastChange = 0
  /** The page and its position on the canvas in the last frame. */
  #lastView = { page: '', x: 0, y: 0, box: { x: 0, y: 0, width: 0, height: 0 } }
  /**
   * Whether newly visible parts are painted over several frames. This way, the next pointer move doesn't have to wait
   * for them.
   */
  #paintsGradually = false
  /** Milliseconds that it took to paint the last view without tiles. */
  #directPaintMs = 0
  /** The page colour that the cached tiles were painted on. */
  #tileBackground: Float32Array | null = null
  /** Whether the current drag moves more layers than can be painted in a frame. */
  #isSlowDrag = false
  #frameMs = 0
  #layersInFrame = 0
  #layersPainted = 0
  #tilePainter: TilePainter | null = null
  #directPainter: DirectPainter | null = null
  #dragImage: DragImage | null = null
  readonly #cleanUpTimer = setInterval(() => this.#releaseUnused(), cacheLimitFor(UNUSED_MS))

  constructor(
    readonly it: EngineInstance,
    element: HTMLCanvasElement,
    readonly software: boolean,
  ) {
    this.element = element
    this.painter = new PagePainter(it)
    this.pen = new CanvasPen(it)
    this.#open()
  }

  #open() {
    const { kit } = this.it
    this.#usesDisplayP3 = this.#needsDisplayP3
    this.#surfaces = this.software
      ? new MemorySurfaces(kit, this.element, this.#usesDisplayP3)
      : new GpuSurfaces(kit, this.element, this.#usesDisplayP3)
    this.painter.raster = this.#surfaces.raster
    this.#tiles = new TileCache(kit, this.#surfaces)
    this.#tilePainter = new TilePainter(this.painter, this.#surfaces)
    this.#directPainter = new DirectPainter(this.painter, this.#tiles, this.#tilePainter)
    this.pen.badges = new PointerImages(this.#surfaces)
    if (this.software) this.pen.stamps = new TextImages(this.#surfaces)
    this.updateSurfaceSize()
  }

  get #needsDisplayP3(): boolean {
    const { root } = this.it.doc
    return !!root && usesDisplayP3(root)
  }

  #close() {
    this.#paintSurroundings = null
    this.forgetMedia()
    this.stage?.end()
    this.#dropDragImage()
    this.#tilePainter?.releaseEnlarged()
    this.#tiles?.destroy()
    this.#tiles = null
    this.#surface?.dispose()
    this.#surface = null
    this.#canvas = null
    this.pen.stamps?.clear()
    this.pen.badges?.clear()
    this.#surfaces?.close()
    this.#surfaces = null
  }

  updateSurfaceSize() {
    const { viewport } = this.it
    const width = viewport.pixelWidth || this.element.width
    const height = viewport.pixelHeight || this.element.height
    if (this.element.width !== width) this.element.width = width
    if (this.element.height !== height) this.element.height = height
    this.#surface?.dispose()
    this.#surface = this.#surfaces?.createScreenSurface(width, height) ?? null
    this.#canvas = this.#surface?.getCanvas() ?? null
    this.it.redraw()
  }

  documentChanged({ gone, groups, parents }: DocumentChanges) {
    if (gone.size) this.painter.dropRecordings(gone)
    if (parents.size && groups.nodes.length <= DIRECT_LAYERS) this.painter.markAsJustChanged(groups.nodes)
  }

  onPageShown() {
    const page = this.it.shownPage
    this.painter.dropRecordingsWhere((layer) => layer.node.page !== page || !!layer.shared)
    this.#tiles?.clear(page?.key)
    freeUnusedCopies()
  }

  onDocumentLoaded() {
    this.#isFirstFrame = true
    this.forgetMedia()
    this.painter.dropAllRecordings()
    this.#tiles?.clear()
  }

  /** Repaints all texts, for example after a font has loaded. Old tiles stay visible until the new ones are painted. */
  repaintTexts() {
    this.pen.fontsChanged()
    this.painter.dropAllRecordings()
    this.#tiles?.markChanged(null, null)
  }

  dropUnusedSharedLayers() {
    this.painter.dropRecordingsWhere((layer) => !!layer.isDiscarded)
  }

  discardCachedPixels() {
    this.painter.dropAllRecordings()
    this.#tiles?.clear()
    this.it.redraw()
  }

  /** Shows the current frame of a video or animation in place of the layer's poster image. */
  showMediaFrame(layer: Layer, element: MediaElement): boolean {
    if (
      !this.#surface ||
      !this.painter.media.updateFrame(layer, element, this.software ? null : this.#surface)
    )
      return false
    // a running prototype paints its media layers itself and only needs a new frame
    if (this.stage) this.it.redraw()
    else this.it.doc.markForRedraw(layer)
    return true
  }

  forgetMedia(element?: MediaElement) {
    for (const layer of this.painter.media.releaseFrames(element)) this.it.doc.markForRedraw(layer)
  }

  /** Draws a frame. With `onlyNewImages`, only layers whose images have just arrived are repainted. */
  render(onlyNewImages = false) {
    if (this.#surface && this.#usesDisplayP3 !== this.#needsDisplayP3) {
      // the same colour values mean other colours in the new colour space, so all is painted again
      this.painter.dropAllRecordings()
      this.moveTo(this.element)
    }
    const [surface, canvas] = [this.#surface, this.#canvas]
    // a canvas in a hidden tab may have no pixels; the page is redrawn when it gets them back
    if (!surface || !canvas || !this.element.width) return
    const start = performance.now()
    const { it } = this
    const page = it.shownPage
    const { ratio } = it.viewport
    this.painter.drawnCount = 0
    const wasUnfinished = this.unfinished
    this.unfinished = false
    this.#paintSurroundings = null
    if (storeWaitingLargeImages(1, start + NEW_IMAGES_MS)) it.redraw()
    if (this.stage) {
      this.#drawStage(surface, canvas, this.stage, start)
      return
    }
    if (!it.input?.gesture) this.#isSlowDrag = false
    if (page) this.#drawPage(canvas, page, start, wasUnfinished, onlyNewImages)
    else canvas.clear(pageColor(null, it.theme))
    this.#isFirstFrame = false
    if (!it.input?.gesture && !this.unfinished) this.#dropDragImage()
    this.#layersInFrame = this.painter.drawnCount
    this.#layersPainted += this.#layersInFrame
    const visibleArea = this.#visibleArea
    canvas.save()
    canvas.scale(ratio, ratio)
    this.pen.begin(canvas, ratio)
    this.pen.room = this.#writableMemoryOf(visibleArea)
    this.pen.stamps?.freeUnusedIfFull()
    this.pen.badges?.freeUnused()
    for (const layer of hooks.chrome) layer.draw(this.pen)
    it.mode?.draw?.(this.pen)
    canvas.restore()
    this.#surfaces!.present(surface, visibleArea)
    this.#frameMs = performance.now() - start
    if (it.input?.gesture && this.#frameMs > SLOW_FRAME_MS && this.#layersInFrame > DIRECT_LAYERS)
      this.#isSlowDrag = true
  }

  #drawStage(surface: Surface, canvas: Canvas, stage: CanvasStage, start: number) {
    const { width, height } = this.element
    const part = stage.draw({ canvas, surface, surfaces: this.#surfaces!, painter: this.painter })
    this.#isFirstFrame = false
    this.#layersInFrame = this.painter.drawnCount
    this.#layersPainted += this.#layersInFrame
    this.#surfaces!.present(surface, part ?? { x: 0, y: 0, width, height })
    this.#frameMs = performance.now() - start
  }

  /** Releases cached pixels and recordings that no frame has used for a while. The current view keeps its pixels. */
  #releaseUnused() {
    const since = performance.now() - cacheLimitFor(UNUSED_MS)
    this.it.freeSharedLayers('unused')
    this.painter.dropRecordingsWhere((_, used) => used <= since)
    this.stage?.releaseUnused(since)
    this.#tiles?.releaseUnused(since)
    freeUnusedCopies(since)
  }

  /** Draws the page below the editor's overlays, either directly or from cached tiles. */
  #drawPage(canvas: Canvas, page: DocNode, start: number, wasUnfinished: boolean, imagesOnly: boolean) {
    const { it } = this
    const { ratio } = it.viewport
    const { x, y, zoom } = it.camera
    const scale = zoom * ratio
    // round to whole device pixels as tiles do: at fractional positions, all straight edges would be blurred
    const [left, top] = [Math.round(x * ratio), Math.round(y * ratio)]
    const { width, height } = this.element
    const box = { x: -left / scale, y: -top / scale, width: width / scale, height: height / scale }
    const view = { page, box, scale, x: left, y: top }
    const last = this.#lastView
    if (last.page !== page.key) this.#paintsGradually = false
    else if (zoom !== this.#zoom)
      // paint gradually only if cached pixels of another scale can fill the view in the meantime
      this.#paintsGradually =
        this.software &&
        (wasUnfinished || this.#isSlowToPaint(page, last.box)) &&
        this.#tiles!.hasUsableReplacement(page.key, toPageBox(this.#visibleArea, view), scale)
    else if (last.x !== left || last.y !== top) this.#paintsGradually = this.software
    this.#lastView = { page: page.key, x: left, y: top, box }
    if (zoom !== this.#zoom) {
      // a jump to another zoom is painted at once, but during a zoom gesture painting waits until the zoom stops
      // changing
      const step = Math.max(zoom / this.#zoom, this.#zoom / zoom)
      this.#isZooming =
        this.#tiles!.has(page.key) && (step < ZOOM_JUMP || start - this.#lastZoomChange < GESTURE_MS)
      this.#lastZoomChange = start
      this.#zoom = zoom
    }
    const scene = pageSceneOf(it, page)
    const damage = scene.repaintAreas.take()
    if (!damage || damage.length) this.#lastChange = start
    if (scene.takeRebuiltFlag()) this.#tiles!.onPaintOrderChanged(page.key)
    this.#tiles!.markChanged(page.key, damage)
    const hasFewLayers = scene.countLayersIn(box, DIRECT_LAYERS) < DIRECT_LAYERS
    // without a graphics card blurs are slow, so even views with few layers are kept in tiles if they have blurred
    // backgrounds
    const blurs = hasFewLayers && this.software ? scene.repaintAreas.backdropLayersNear(box) : null
    const canUseTiles = !!blurs?.every(({ reach }) => reach * scale <= MAX_MARGIN)
    const hasZoomEnded = start - this.#lastZoomChange > ZOOM_REST_MS
    if (it.view.pixelPreview && scale > it.view.pixelPreview)
      this.#drawPixelPreview(canvas, page, box, it.view.pixelPreview)
    else if (hasFewLayers && !(canUseTiles && (hasZoomEnded || this.#paintsGradually))) {
      canvas.clear(pageColor(page, it.theme))
      // write directly to memory, as for tiles, so that smoothed edges look the same in both cases
      const pixels = this.#writableMemoryOf({ x: 0, y: 0, width, height })
      this.painter.paint(canvas, page, box, pageToCanvas(view), 0, Number.POSITIVE_INFINITY, pixels)
      this.#directPaintMs = performance.now() - start
      // background blurs near the canvas's edge don't include the layers outside it yet, so repaint them from tiles
      // once the zoom gesture is over
      if (canUseTiles && blurs!.some((blur) => !boxContains(box, expandBox(blur.box, blur.reach))))
        this.#paintSurroundings = () => this.#redrawAfterZoom()
    } else this.#drawTiles(canvas, view, start, hasFewLayers && hasZoomEnded, imagesOnly)
  }

  /** Requests another frame if the zoom gesture is over. Returns whether it is over. */
  #redrawAfterZoom(): boolean {
    const hasZoomEnded = performance.now() - this.#lastZoomChange > GESTURE_MS
    if (hasZoomEnded) this.it.redraw()
    return hasZoomEnded
  }

  /** Whether painting the view took long when it was last painted, for example because of blurs. */
  #isSlowToPaint(page: DocNode, box: Box): boolean {
    return Math.max(this.#directPaintMs, this.#tiles!.paintTimeOf(page.key, box)) > TILE_MS
  }

  #drawTiles(canvas: Canvas, view: PageView, start: number, hasFewLayers: boolean, imagesOnly: boolean) {
    const { it } = this
    const { page, scale } = view
    const tiles = this.#tiles!
    // skip what panels cover; it is painted when they close
    const visibleArea = this.#visibleArea
    const box = toPageBox(visibleArea, view)
    const background = pageColor(page, it.theme)
    // tiles contain the page colour, so they are dropped when it changes
    if (background.some((channel, i) => channel !== this.#tileBackground?.[i])) {
      tiles.clear()
      this.#tileBackground = background
    }
    const color = this.#tileBackground!
    const isDragging = !!it.input?.gesture
    const dragImage = this.#dragImageFor(view)
    if (dragImage && !dragImage.isComplete) dragImage.continuePainting(start + DRAG_IMAGE_MS, color)
    const zooming = !hasFewLayers && this.#isZooming && start - this.#lastZoomChange < ZOOM_REST_MS
    const dragging =
      this.#isSlowDrag && (start - this.#lastChange < DRAG_REST_MS || dragImage?.isComplete === false)
    // painting a large document takes many frames: show simple boxes for its layers at once
    const opening = this.#isFirstFrame && it.hasPendingLayout && !hasFewLayers
    // few layers are painted in one go, unless that would delay the next pointer move
    const paintsAllNow = hasFewLayers && !dragImage && !this.#paintsGradually
    const budget = paintsAllNow ? Number.POSITIVE_INFINITY : isDragging ? TILE_MS_DURING_DRAG : TILE_MS
    const showChangesAtOnce = !dragImage && (hasFewLayers || isDragging || it.busy || imagesOnly)
    const mustWait = opening || zooming || dragging
    const pixels = this.#writableMemoryOf(visibleArea)
    const changed = this.#lastChange === start
    if (
      this.#directPainter!.drawIfQuicker(
        canvas,
        { ...view, box },
        color,
        pixels,
        mustWait || dragImage ? null : showChangesAtOnce,
        changed,
      )
    )
      return
    const paint = this.#tilePainter!.createTilePainter(page, scale, color)
    const until = imagesOnly && !paintsAllNow ? Number.NEGATIVE_INFINITY : start + budget
    this.unfinished = mustWait || !tiles.fill(page.key, scale, box, until, showChangesAtOnce, paint)
    if (!this.unfinished && tiles.hasPartlyPaintedTiles(page.key, scale, box))
      this.#paintSurroundings = (until) => tiles.paintSurroundings(page.key, scale, box, until, paint)
    this.#paintsGradually &&= this.unfinished
    if (!mustWait) this.#directPaintMs = 0
    if (dragImage?.isComplete && this.unfinished) return dragImage.draw(canvas)
    if (dragImage?.isComplete && dragImage.lacksVisibleLayers) this.#dropDragImage()
    tiles.draw(canvas, { ...view, box }, color, (part, from) =>
      this.painter.drawRoughBoxes(
        canvas,
        page,
        part,
        pageToCanvas(view),
        from,
        this.#writableMemoryOf(toCanvasBox(part, view)),
      ),
    )
  }

  get surrounds(): boolean {
    return !!this.#paintSurroundings && !this.it.busy
  }

  /** Paints tiles around the view while the page rests, so that they are ready when the user scrolls. */
  surround() {
    if (this.#paintSurroundings?.(performance.now() + SURROUND_MS)) this.#paintSurroundings = null
  }

  /** The part of the canvas that no panel covers, in whole device pixels. */
  get #visibleArea(): Box {
    const { visibleCanvasArea, viewport } = this.it
    const { ratio } = viewport
    const [x, y] = [Math.floor(visibleCanvasArea.x * ratio), Math.floor(visibleCanvasArea.y * ratio)]
    const right = Math.ceil((visibleCanvasArea.x + visibleCanvasArea.width) * ratio)
    return {
      x,
      y,
      width: right - x,
      height: Math.ceil((visibleCanvasArea.y + visibleCanvasArea.height) * ratio) - y,
    }
  }

  /** Returns a part of the canvas as writable memory, or null when the graphics card holds the pixels. */
  #writableMemoryOf({ x, y, width, height }: Box): WritablePixels | null {
    const { pixels } = this.#surfaces!
    if (!pixels) return null
    const [left, top] = [Math.max(0, Math.round(x)), Math.max(0, Math.round(y))]
    const right = Math.min(this.element.width, Math.round(x + width))
    const bottom = Math.min(this.element.height, Math.round(y + height))
    return { renew: () => pixels(this.#surface!), width: this.element.width, left, top, right, bottom }
  }

  /**
   * Returns the image that is moved instead of repainting the dragged layers. Null if they are few enough to be
   * repainted in each frame.
   */
  #dragImageFor(view: PageView): DragImage | null {
    const carried = this.it.input?.gesture?.carried
    if (
      this.#dragImage &&
      !(this.#dragImage.isValidFor(view, carried) && (carried || this.#dragImage.isComplete))
    )
      this.#dropDragImage()
    if (!carried?.length || this.#dragImage) return this.#dragImage
    const scene = pageSceneOf(this.it, view.page)
    let count = 0
    for (const node of carried) {
      const at = scene.indexOf(node)
      if (at >= 0 && scene.overlapsArea(at, view.box)) count += scene.end[at]! - at
    }
    if (count > (this.software ? MAX_REPAINTED_LAYERS_SOFTWARE : MAX_REPAINTED_LAYERS))
      this.#isSlowDrag = true
    if (this.#isSlowDrag) this.#dragImage = DragImage.create(this.painter, this.#surfaces!, view, carried)
    return this.#dragImage
  }

  #dropDragImage() {
    this.#dragImage?.destroy()
    this.#dragImage = null
  }

  /** Draws the pixel preview: the page rendered at export size, then enlarged without smoothing. */
  #drawPixelPreview(canvas: Canvas, page: DocNode, view: Box, density: number) {
    const { kit } = this.it
    canvas.clear(pageColor(page, this.it.theme))
    const left = Math.floor(view.x * density)
    const top = Math.floor(view.y * density)
    const side = Math.ceil(Math.max(view.width, view.height) * density) + 2
    const surface = this.#surfaces?.createSurface(side, side)
    if (!surface) return
    const room = { x: left / density, y: top / density, width: side / density, height: side / density }
    const small = surface.getCanvas()
    small.clear(pageColor(page, this.it.theme))
    this.painter.paint(small, page, room, pageToCanvasMatrix(density, room))
    const image = surface.makeImageSnapshot()
    const { x, y, zoom } = this.it.camera
    const { ratio } = this.it.viewport
    canvas.drawImageRectOptions(
      image,
      kit.LTRBRect(0, 0, side, side),
      kit.XYWHRect(
        (room.x * zoom + x) * ratio,
        (room.y * zoom + y) * ratio,
        room.width * zoom * ratio,
        room.height * zoom * ratio,
      ),
      kit.FilterMode.Nearest,
      kit.MipmapMode.None,
      null,
    )
    image.delete()
    this.#surfaces!.release(surface)
  }

  moveTo(element: HTMLCanvasElement): boolean {
    this.#close()
    this.element = element
    this.#open()
    return true
  }

  handleContextLost() {
    // abandon the context immediately: later calls on a lost context flood the console with errors
    this.#surfaces?.abandonContext()
    this.#close()
  }

  contextRestored() {
    this.#open()
  }

  purge() {
    this.painter.dropAllRecordings()
    this.#tiles?.clear()
    this.#tiles?.releaseUnused()
    this.#tilePainter?.releaseEnlarged()
    this.pen.stamps?.clear()
    this.pen.badges?.clear()
    freeUnusedCopies()
    this.#surfaces?.purge?.()
  }

  destroy() {
    clearInterval(this.#cleanUpTimer)
    this.painter.destroy()
    this.pen.destroy()
    this.#close()
  }

  /** Estimated bytes of cached tiles and recordings. */
  usedBytes(): number {
    return (this.#tiles?.count ?? 0) * TILE_SIZE * TILE_SIZE * 4 + this.painter.pictures * 8192
  }

  stats(): Partial<EngineStats> {
    return {
      gfx: this.software ? 'software' : 'webgl2',
      frame: this.#frameMs,
      layers: this.#layersInFrame,
      /** Whether parts of the view are still to be painted: 1 or 0. */
      unfinished: this.unfinished || areLargeImagesWaiting() ? 1 : 0,
      pictures: this.painter.pictures,
      tiles: this.#tiles?.count ?? 0,
      // the next four are totals that only ever increase
      layersPainted: this.#layersPainted,
      tilesPainted: this.#tilePainter?.paintedCount ?? 0,
      recorded: this.painter.totalRecorded,
      outlinesMade: countCreatedOutlines(),
      imageBytes: decodedImageBytes(),
      objects:
        this.painter.pictures +
        (this.#tiles?.count ?? 0) * 2 +
        (this.#surface ? 2 : 0) +
        countImageCopies() +
        this.painter.media.count,
    }
  }
}

const toPageBox = ({ x, y, width, height }: Box, view: PageView): Box => ({
  x: (x - view.x) / view.scale,
  y: (y - view.y) / view.scale,
  width: width / view.scale,
  height: height / view.scale,
})

const toCanvasBox = ({ x, y, width, height }: Box, view: PageView): Box => ({
  x: x * view.scale + view.x,
  y: y * view.scale + view.y,
  width: width * view.scale,
  height: height * view.scale,
})

function pageColor(page: DocNode | null, theme: 'LIGHT' | 'DARK'): Float32Array {
  const own = page?.rec.backgroundEnabled === false ? undefined : page?.rec.backgroundColor
  const { r, g, b, a } = pageColorToShow(own ?? DEFAULT_PAGE_COLOR, theme === 'DARK' ? 'dark' : 'light')
  const opacity = own ? a * (page?.rec.backgroundOpacity ?? 1) : 1
  // blend a translucent page colour with white, which is behind every page
  const over = (channel: number) => channel * opacity + (1 - opacity)
  if (!page || !usesDisplayP3(page)) return Float32Array.of(over(r), over(g), over(b), 1)
  // `canvas.clear` expects sRGB, where a Display P3 colour can have channels outside 0 to 1; let the library
  // convert it
  const paint = new (kit().Paint)()
  paint.setColorComponents(over(r), over(g), over(b), 1, colorSpaceOf(page))
  const color = paint.getColor()
  paint.delete()
  return color
}
