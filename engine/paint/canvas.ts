import type { Canvas, Surface } from 'canvaskit-wasm'
import { shownPageColor } from '../../src/shared/design/page-color.ts'
import { DEFAULT_PAGE_COLOR } from '../../src/shared/document/index.ts'
import { CanvasPen } from '../chrome/pen.ts'
import type { Changes } from '../doc/doc.ts'
import { overlaps } from '../doc/matrix.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineStats } from '../engine.ts'
import { hooks } from '../hooks.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box } from '../layer.ts'
import { dropCopies } from '../look/pictures.ts'
import type { PageScene } from '../scene/scene.ts'
import { PagePainter } from './page.ts'
import { touch } from './pixels.ts'
import { CardSurfaces, MemorySurfaces, type Surfaces } from './surfaces.ts'
import { TILE, Tiles } from './tiles.ts'

/** Views with fewer layers are painted anew each frame: cheaper than keeping their pixels. */
const DIRECT_LAYERS = 300
/** Time a frame spends on tiles that aren't there yet: little while something moves under the hand. */
const TILE_MS = 32
const TILE_MS_MOVING = 8
/** Nothing is painted anew while the zoom moves and so long after. */
const ZOOM_REST_MS = 80
/** A drag that takes longer to paint shows outlines, and its layers once the pointer rests so long. */
const SLOW_MS = 100
const DRAG_REST_MS = 120
/** Changes of the zoom that follow each other this quickly belong to one gesture. */
const GESTURE_MS = 150
/** What instances show is let go when nobody asked for it for so long. */
const UNUSED_MS = 30_000

/** The visible canvas: its graphics context, the kept pixels, and what is drawn over them each frame. */
export class CanvasPainter {
  element: HTMLCanvasElement
  readonly painter: PagePainter
  readonly pen: CanvasPen
  unfinished = false
  #surfaces: Surfaces | null = null
  #surface: Surface | null = null
  #tiles: Tiles | null = null
  #zoom = 0
  #zoomed = Number.NEGATIVE_INFINITY
  #zooming = false
  /** When something on the page last looked different. */
  #harmed = 0
  /** The drag moves more than can be painted in a frame. */
  #slow = false
  #frame = 0
  #drawn = 0
  readonly #sweeping: ReturnType<typeof setInterval>

  constructor(
    readonly it: EngineInstance,
    element: HTMLCanvasElement,
    readonly software: boolean,
  ) {
    this.element = element
    this.painter = new PagePainter(it)
    this.pen = new CanvasPen(it)
    this.#sweeping = setInterval(() => it.release('unused'), UNUSED_MS)
    this.#open()
  }

  #open() {
    const { kit } = this.it
    this.#surfaces = this.software
      ? new MemorySurfaces(kit, this.element)
      : new CardSurfaces(kit, this.element)
    this.painter.raster = this.#surfaces.raster
    this.#tiles = new Tiles(kit, this.#surfaces)
    this.resized()
  }

  #close() {
    this.#tiles?.destroy()
    this.#tiles = null
    this.#surface?.dispose()
    this.#surface = null
    this.#surfaces?.close()
    this.#surfaces = null
  }

  resized() {
    const { viewport } = this.it
    const width = viewport.pixelWidth || this.element.width
    const height = viewport.pixelHeight || this.element.height
    if (this.element.width !== width) this.element.width = width
    if (this.element.height !== height) this.element.height = height
    this.#surface?.dispose()
    this.#surface = this.#surfaces?.screen(width, height) ?? null
    this.it.redraw()
  }

  documentChanged({ gone }: Changes) {
    if (gone.size) this.painter.drop(gone)
  }

  pageShown() {
    this.#tiles?.clear(this.it.shownPage?.key)
  }

  loaded() {
    this.painter.clear()
    this.#tiles?.clear()
  }

  /** Texts look different now: the old ones show until the new ones are painted. */
  textsChanged() {
    this.painter.clear()
    this.#tiles?.harm(null, null)
  }

  lookChanged() {
    this.painter.clear()
    this.#tiles?.clear()
    this.it.redraw()
  }

  render() {
    const surface = this.#surface
    if (!surface) return
    const start = performance.now()
    const { it } = this
    const page = it.shownPage
    const canvas = surface.getCanvas()
    const { ratio } = it.viewport
    const { x, y, zoom } = it.camera
    this.painter.drawn = 0
    this.unfinished = false
    canvas.clear(pageColor(page, this.it.theme))
    if (page) {
      const scale = zoom * ratio
      if (zoom !== this.#zoom) {
        // a jump to another zoom is painted at once, a running gesture when it rests
        this.#zooming = start - this.#zoomed < GESTURE_MS
        this.#zoomed = start
        this.#zoom = zoom
      }
      const view = {
        x: -x / zoom,
        y: -y / zoom,
        width: it.viewport.width / zoom,
        height: it.viewport.height / zoom,
      }
      const scene = it.scene(page)
      const damage = scene.takeDamage()
      if (!damage || damage.length) this.#harmed = start
      this.#tiles!.harm(page.key, damage)
      const few = scene.countWithin(view, DIRECT_LAYERS) < DIRECT_LAYERS
      // the processor paints each pixel itself: there even a short list is worth keeping while the zoom rests
      const keep =
        few &&
        this.software &&
        start - this.#zoomed > ZOOM_REST_MS &&
        scene.backdropsAt(view).every(({ reach }) => reach * scale <= MOST_MARGIN)
      if (it.view.pixelPreview && scale > it.view.pixelPreview)
        this.#drawPixels(canvas, page, view, it.view.pixelPreview)
      else if (few && !keep)
        this.painter.paint(canvas, page, view, {
          m00: scale,
          m01: 0,
          // whole pixels, as kept ones have: between them every edge of a design shows a fringe
          m02: Math.round(x * ratio),
          m10: 0,
          m11: scale,
          m12: Math.round(y * ratio),
        })
      else this.#drawTiles(canvas, page, scale, view, start, few)
    }
    this.#drawn = this.painter.drawn
    canvas.save()
    canvas.scale(ratio, ratio)
    this.pen.begin(canvas, ratio)
    for (const layer of hooks.chrome) layer.draw(this.pen)
    it.mode?.draw?.(this.pen)
    canvas.restore()
    this.#surfaces!.present(surface)
    this.#frame = performance.now() - start
    if (it.input?.gesture && this.#frame > SLOW_MS && this.#drawn > DIRECT_LAYERS) this.#slow = true
  }

  #drawTiles(canvas: Canvas, page: DocNode, scale: number, view: Box, start: number, whole: boolean) {
    const { it } = this
    const { ratio } = it.viewport
    const tiles = this.#tiles!
    const zooming = !whole && this.#zooming && start - this.#zoomed < ZOOM_REST_MS
    const gesture = !!it.input?.gesture
    if (!gesture) this.#slow = false
    if (zooming || (this.#slow && start - this.#harmed < DRAG_REST_MS)) this.unfinished = true
    else {
      const color = pageColor(page, it.theme)
      const budget = whole ? Number.POSITIVE_INFINITY : gesture ? TILE_MS_MOVING : TILE_MS
      const now = whole || gesture || it.busy
      const done = tiles.fill(
        page.key,
        scale,
        view,
        start + budget,
        now,
        (surface, region, tile, from, until) => {
          const into = surface.getCanvas()
          // the changed part of the tile in whole pixels
          const left = Math.max(0, Math.floor((region.x - tile.x) * scale))
          const top = Math.max(0, Math.floor((region.y - tile.y) * scale))
          const right = Math.min(TILE, Math.ceil((region.x + region.width - tile.x) * scale))
          const bottom = Math.min(TILE, Math.ceil((region.y + region.height - tile.y) * scale))
          const margin = marginFor(it.scene(page), region, scale)
          into.save()
          into.clipRect(it.kit.LTRBRect(left, top, right, bottom), it.kit.ClipOp.Intersect, false)
          if (margin) {
            const room = {
              x: tile.x + (left - margin) / scale,
              y: tile.y + (top - margin) / scale,
              width: (right - left + 2 * margin) / scale,
              height: (bottom - top + 2 * margin) / scale,
            }
            this.#paintWide(into, page, room, scale, left - margin, top - margin, color)
            into.restore()
            return -1
          }
          if (!from) into.clear(color)
          const pixels = this.#surfaces?.pixels
          const room = pixels ? { renew: () => pixels(surface), width: TILE, left, top, right, bottom } : null
          if (room && from) touch(it.kit, into, room)
          const reached = this.painter.paint(into, page, region, placed(scale, tile), from, until, room)
          into.restore()
          return reached
        },
      )
      if (!done) this.unfinished = true
    }
    tiles.draw(
      canvas,
      page.key,
      scale,
      Math.round(it.camera.x * ratio),
      Math.round(it.camera.y * ratio),
      view,
    )
    if (!this.unfinished) return
    // a large page shows as a whole from its first frame on
    const [x, y] = [it.camera.x * ratio, it.camera.y * ratio]
    const matrix = { m00: scale, m01: 0, m02: x, m10: 0, m11: scale, m12: y }
    for (const { box, from } of tiles.lacking(page.key, scale, view)) {
      const [left, top] = [Math.round(box.x * scale + x), Math.round(box.y * scale + y)]
      canvas.save()
      canvas.clipRect(it.kit.XYWHRect(left, top, TILE, TILE), it.kit.ClipOp.Intersect, false)
      this.painter.sketch(canvas, page, box, matrix, from)
      canvas.restore()
    }
  }

  /** The page as it will look in pixels: drawn small, then enlarged without smoothing. */
  #drawPixels(canvas: Canvas, page: DocNode, view: Box, density: number) {
    const { kit } = this.it
    const left = Math.floor(view.x * density)
    const top = Math.floor(view.y * density)
    const side = Math.ceil(Math.max(view.width, view.height) * density) + 2
    const surface = this.#surfaces?.tile(side)
    if (!surface) return
    const room = { x: left / density, y: top / density, width: side / density, height: side / density }
    const small = surface.getCanvas()
    small.clear(pageColor(page, this.it.theme))
    this.painter.paint(small, page, room, placed(density, room))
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

  /** Blurs of what lies under a layer read beyond a tile's edge: painted on more room, then cut. */
  #paintWide(
    into: Canvas,
    page: DocNode,
    room: Box,
    scale: number,
    left: number,
    top: number,
    color: Float32Array,
  ) {
    const surface = this.#surfaces?.tile(Math.round(Math.max(room.width, room.height) * scale))
    if (!surface) return
    const canvas = surface.getCanvas()
    canvas.clear(color)
    this.painter.paint(canvas, page, room, placed(scale, room))
    const image = surface.makeImageSnapshot()
    into.drawImage(image, left, top)
    image.delete()
    this.#surfaces!.release(surface)
  }

  moveTo(element: HTMLCanvasElement): boolean {
    this.#close()
    this.element = element
    this.#open()
    return true
  }

  contextLost() {
    // in the event itself: afterwards every call on the lost context floods the console
    this.#surfaces?.abandon()
    this.#close()
  }

  contextRestored() {
    this.#open()
  }

  purge() {
    this.painter.clear()
    this.#tiles?.clear()
    dropCopies()
  }

  destroy() {
    clearInterval(this.#sweeping)
    this.painter.destroy()
    this.pen.destroy()
    this.#close()
  }

  /** Kept pixels and recordings, as far as they can be told. */
  usedBytes(): number {
    return (this.#tiles?.count ?? 0) * TILE * TILE * 4 + this.painter.pictures * 8192
  }

  stats(): Partial<EngineStats> {
    return {
      gfx: this.software ? 'software' : 'webgl2',
      frame: this.#frame,
      layers: this.#drawn,
      /** 1 while parts of the view are still to be painted. */
      unfinished: this.unfinished ? 1 : 0,
      pictures: this.painter.pictures,
      recorded: this.painter.recorded,
      tiles: this.#tiles?.count ?? 0,
      objects: this.painter.pictures + (this.#tiles?.count ?? 0) * 2 + (this.#surface ? 2 : 0),
    }
  }
}

/** From the page to a canvas whose corner lies at a page point. */
const placed = (scale: number, { x, y }: Box) => ({
  m00: scale,
  m01: 0,
  m02: -x * scale,
  m10: 0,
  m11: scale,
  m12: -y * scale,
})

/** A blur that reaches less far than this many device pixels leaves no seam between two tiles. */
const SEAMLESS_REACH = 4
const MOST_MARGIN = 256

/** Device pixels needed around a part of the page, 0 when nothing in it looks beyond. */
function marginFor(scene: PageScene, region: Box, scale: number): number {
  let margin = 0
  for (const { box, reach } of scene.backdropsAt(region, SEAMLESS_REACH / scale))
    if (overlaps(box, region)) margin = Math.max(margin, reach * scale)
  return Math.min(MOST_MARGIN, Math.ceil(margin))
}

function pageColor(page: DocNode | null, theme: 'LIGHT' | 'DARK'): Float32Array {
  const own = page?.rec.backgroundEnabled === false ? undefined : page?.rec.backgroundColor
  const { r, g, b, a } = shownPageColor(own ?? DEFAULT_PAGE_COLOR, theme === 'DARK' ? 'dark' : 'light')
  const opacity = own ? a * (page?.rec.backgroundOpacity ?? 1) : 1
  // nothing lies behind a page but white
  const over = (channel: number) => channel * opacity + (1 - opacity)
  return Float32Array.of(over(r), over(g), over(b), 1)
}
