import type { Canvas, Surface } from 'canvaskit-wasm'
import {
  colorAtOpacities,
  drawVisiblePixels,
  type VisiblePixels,
  visiblePixelsOf,
  type WritablePixels,
} from '../paint/memory-drawing.ts'
import type { Surfaces } from '../paint/surfaces.ts'
import type { CanvasPen, PositionedText } from './pen.ts'

const MAX_TEXT_IMAGES = 8000
/** Margin around a text's image, in device pixels. */
const TEXT_MARGIN = 2
/** Width of the surface on which texts are rendered, in device pixels. Most names fit. */
const MIN_SURFACE_WIDTH = 512

interface TextImage {
  ink: VisiblePixels
  /** Width of the text in CSS pixels. */
  width: number
  /** Distance from the top of the image to the baseline, in device pixels. */
  baseline: number
  /** Whether the image was drawn since `freeUnusedIfFull` last freed images. */
  shown: boolean
}

/**
 * Caches images of texts that appear in every frame, such as frame names. If the CPU renders the canvas, drawing a
 * cached image takes a tenth of the time of drawing the text.
 */
export class TextImages {
  /** Images by font size and pixel ratio, then by text. */
  readonly #kept = new Map<string, Map<string, TextImage>>()
  #count = 0
  /** The images of the last font size, as the next text usually has the same one. */
  #last = { size: 0, ratio: 0, stamps: new Map<string, TextImage>() }
  /** For each theme, maps colour names to the colour's pixel values at all 256 levels of opacity. */
  readonly #tints = { LIGHT: new Map<string, Int32Array>(), DARK: new Map<string, Int32Array>() }
  /**
   * The surface on which every text is rendered first. Its canvas is kept too, because each call of `getCanvas` creates
   * another object.
   */
  #sheet: { surface: Surface; canvas: Canvas } | null = null

  constructor(readonly surfaces: Surfaces) {}

  /** Frees the images of texts that the last frame didn't show, if very many are cached. Runs before each frame. */
  freeUnusedIfFull() {
    if (this.#count < MAX_TEXT_IMAGES) return
    for (const stamps of this.#kept.values())
      for (const [text, stamp] of stamps) {
        if (!stamp.shown && stamps.delete(text)) this.#count--
        stamp.shown = false
      }
  }

  /** Whether a text can be drawn without creating an image first. */
  has(text: string, size: number, ratio: number): boolean {
    return this.#count >= MAX_TEXT_IMAGES || this.#imagesOfSize(size, ratio).has(text)
  }

  /**
   * Draws a text from its image, which is created if needed. If `visibleWidth` is given, draws only that much of the
   * text's start. Returns false if no image can be used, for example because too many are cached.
   */
  draw(pen: CanvasPen, place: PositionedText, color: string, size: number, visibleWidth?: number): boolean {
    const { text } = place
    const { ratio, room } = pen
    const stamps = this.#imagesOfSize(size, ratio)
    let stamp = stamps.get(text) ?? null
    if (!stamp && this.#count < MAX_TEXT_IMAGES) {
      stamp = this.#make(pen, text, size)
      if (stamp) stamps.set(text, stamp)
      if (stamp) this.#count++
    }
    if (!stamp || !room) return false
    this.#drawImage(pen, room, stamp, place, color, visibleWidth)
    return true
  }

  /** Draws a text only if its image exists and is at most `maxWidth` wide. Returns whether it did. */
  drawIfCached(
    pen: CanvasPen,
    place: PositionedText,
    color: string,
    size: number,
    maxWidth: number,
  ): boolean {
    const stamp = this.#imagesOfSize(size, pen.ratio).get(place.text)
    if (!stamp || !pen.room || stamp.width > maxWidth) return false
    this.#drawImage(pen, pen.room, stamp, place, color)
    return true
  }

  #drawImage(
    pen: CanvasPen,
    room: WritablePixels,
    stamp: TextImage,
    { x, y }: PositionedText,
    color: string,
    width?: number,
  ) {
    const { ratio } = pen
    stamp.shown = true
    const [left, top] = [Math.round(x * ratio) - TEXT_MARGIN, Math.round(y * ratio) - stamp.baseline]
    drawVisiblePixels(
      room,
      stamp.ink,
      this.#opacityLevelsOf(pen, color),
      left,
      top,
      width && TEXT_MARGIN + Math.round(width * ratio),
    )
  }

  #imagesOfSize(size: number, ratio: number): Map<string, TextImage> {
    const last = this.#last
    if (last.size === size && last.ratio === ratio) return last.stamps
    const key = `${size} ${ratio}`
    const stamps = this.#kept.get(key) ?? new Map<string, TextImage>()
    this.#kept.set(key, stamps)
    this.#last = { size, ratio, stamps }
    return stamps
  }

  /** Returns a colour at all levels of opacity, in the canvas's own pixel format. */
  #opacityLevelsOf(pen: CanvasPen, color: string): Int32Array {
    const tints = this.#tints[pen.instance.theme]
    let tint = tints.get(color)
    if (tint) return tint
    const { surfaces } = this
    const sheet = surfaces.createSurface(1, 1, true)
    sheet?.getCanvas().clear(pen.kit.TRANSPARENT)
    sheet?.getCanvas().drawPaint(pen.fillPaint(color))
    tint = colorAtOpacities(sheet ? surfaces.pixels!(sheet)[0]! : 0)
    if (sheet) surfaces.release(sheet)
    tints.set(color, tint)
    return tint
  }

  #make(pen: CanvasPen, text: string, size: number): TextImage | null {
    const { canvas, ratio } = pen
    const baseline = Math.ceil(size * 1.2 * ratio) + TEXT_MARGIN
    const long = pen.measure(text, size)
    const width = Math.ceil(long * ratio) + 2 * TEXT_MARGIN
    const height = baseline + Math.ceil((size * ratio) / 2)
    const sheet = this.#surfaceFor(width, height)
    if (!sheet) return null
    const { surface, canvas: into } = sheet
    into.clear(pen.kit.TRANSPARENT)
    into.save()
    into.scale(ratio, ratio)
    pen.begin(into, ratio)
    pen.drawText(text, TEXT_MARGIN / ratio, baseline / ratio, '#ffffff', size)
    pen.begin(canvas, ratio)
    into.restore()
    const ink = visiblePixelsOf(this.surfaces.pixels!(surface), surface.width(), width, height)
    return { ink, width: long, baseline, shown: true }
  }

  #surfaceFor(width: number, height: number) {
    const known = this.#sheet?.surface
    if (known && known.width() >= width && known.height() >= height) return this.#sheet
    this.#release()
    const surface = this.surfaces.createSurface(Math.max(MIN_SURFACE_WIDTH, width), height, true)
    this.#sheet = surface && { surface, canvas: surface.getCanvas() }
    return this.#sheet
  }

  #release() {
    if (this.#sheet) this.surfaces.release(this.#sheet.surface)
    this.#sheet = null
  }

  clear() {
    this.#kept.clear()
    this.#tints.LIGHT.clear()
    this.#tints.DARK.clear()
    this.#last = { size: 0, ratio: 0, stamps: new Map() }
    this.#count = 0
    this.#release()
  }
}
