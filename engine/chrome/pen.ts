import type { Canvas, CanvasKit, Paint } from 'canvaskit-wasm'
import { CHROME_COLORS, canvasChromePalette } from '../../src/shared/design/chrome.ts'
import { multiply, transformPoint } from '../../src/shared/geometry/matrix.ts'
import { type PathData, transformPath } from '../../src/shared/look/path-data.ts'
import type { ChromePen } from '../core-interfaces.ts'
import type { EngineInstance } from '../instance.ts'
import type { Box, Matrix, Vector } from '../layer.ts'
import { fillPath } from '../look/draw-shapes.ts'
import { outlineOfRun } from '../look/text.ts'
import type { WritablePixels } from '../paint/memory-drawing.ts'
import { drawWithColorShader } from '../text/even-weight.ts'
import { specForLabel } from '../text/text-spec.ts'
import type { TextLayout } from '../text/text-types.ts'
import { layOutLabel, typefacesOf } from '../text/texts.ts'
import type { PointerImages } from './pointer-images.ts'
import type { TextImages } from './text-images.ts'

const palettes = { LIGHT: canvasChromePalette('light'), DARK: canvasChromePalette('dark') }
/** Maximum number of cached text layouts per font size. More than the frame names that fit on a large screen. */
const MAX_CACHED_TEXTS = 10_000
const MEDIUM_WEIGHT = { fontName: { family: 'Inter', style: 'Medium', postscript: '' } }
const colorIndexes = new Map<string, number>(CHROME_COLORS.map((name, i) => [name, i]))

export interface PositionedText {
  text: string
  /** Start of the baseline, in CSS pixels of the canvas. */
  x: number
  y: number
}

/** Where a text is cut to shorten it: the index after the last character that fits, and the width up to there. */
interface TextCut {
  readonly end: number
  readonly x: number
}

/**
 * Draws outlines, handles, labels and the like over the document. Positions are in CSS pixels of the canvas, colours
 * have names, and straight lines are aligned with device pixels.
 */
export class CanvasPen implements ChromePen {
  canvas!: Canvas
  ratio = 1
  /** Cached images of short texts. Only used if the CPU renders the canvas, because drawing text is slow then. */
  stamps: TextImages | null = null
  badges: PointerImages | null = null
  /** The canvas pixels that no panel covers, for writing them directly. Null if the GPU renders the canvas. */
  room: WritablePixels | null = null
  readonly #fill: Paint
  readonly #line: Paint
  /** Text layouts by font size (negative for medium weight) and text. */
  readonly #texts = new Map<number, Map<string, TextLayout>>()
  /** The last result of `#cutToWidth` for each text. */
  readonly #cuts = new WeakMap<TextLayout, { width: number; cut: TextCut | null }>()

  constructor(readonly instance: EngineInstance) {
    const { kit } = instance
    this.#fill = new kit.Paint()
    this.#fill.setAntiAlias(true)
    this.#line = new kit.Paint()
    this.#line.setAntiAlias(true)
    this.#line.setStyle(kit.PaintStyle.Stroke)
  }

  get kit(): CanvasKit {
    return this.instance.kit
  }

  begin(canvas: Canvas, ratio: number) {
    this.canvas = canvas
    this.ratio = ratio
  }

  /** Returns a colour by its name in the theme, or by "#rrggbb" or "#rrggbbaa". */
  resolveColor(nameOrHex: string): Float32Array {
    if (nameOrHex.startsWith('#')) {
      const at = (i: number) => Number.parseInt(nameOrHex.slice(i, i + 2) || 'ff', 16) / 255
      return Float32Array.of(at(1), at(3), at(5), at(7))
    }
    const slot = colorIndexes.get(nameOrHex) ?? 0
    return palettes[this.instance.theme].subarray(slot * 4, slot * 4 + 4)
  }

  fillPaint(color: string): Paint {
    this.#fill.setColor(this.resolveColor(color))
    return this.#fill
  }

  strokePaint(color: string, width = 1): Paint {
    this.#line.setColor(this.resolveColor(color))
    this.#line.setStrokeWidth(width)
    return this.#line
  }

  /** Returns the nearest position where a line of this width covers whole device pixels. */
  alignToPixels(at: number, width = 1): number {
    const half = (width * this.ratio) / 2
    return (Math.round(at * this.ratio - half) + half) / this.ratio
  }

  drawLine(x1: number, y1: number, x2: number, y2: number, color: string, width = 1) {
    if (x1 === x2) x1 = x2 = this.alignToPixels(x1, width)
    if (y1 === y2) y1 = y2 = this.alignToPixels(y1, width)
    this.canvas.drawLine(x1, y1, x2, y2, this.strokePaint(color, width))
  }

  drawDashedLine(from: Vector, to: Vector, color: string) {
    const paint = this.strokePaint(color)
    const effect = this.kit.PathEffect.MakeDash([3, 3], 0)
    paint.setPathEffect(effect)
    const x = from.x === to.x ? this.alignToPixels(from.x) : null
    const y = from.y === to.y ? this.alignToPixels(from.y) : null
    this.canvas.drawLine(x ?? from.x, y ?? from.y, x ?? to.x, y ?? to.y, paint)
    paint.setPathEffect(null as never)
    effect.delete()
  }

  drawBoxOutline(matrix: Matrix, { x, y }: Vector, color: string, width = 1) {
    const corner = (px: number, py: number) => {
      const page = transformPoint(matrix, px, py)
      return this.instance.toScreen(page.x, page.y)
    }
    const a = corner(0, 0)
    const b = corner(x, 0)
    const c = corner(x, y)
    const d = corner(0, y)
    const paint = this.strokePaint(color, width)
    if (Math.abs(a.y - b.y) < 1e-6 && Math.abs(a.x - d.x) < 1e-6) {
      const left = this.alignToPixels(Math.min(a.x, c.x), width)
      const top = this.alignToPixels(Math.min(a.y, c.y), width)
      const right = this.alignToPixels(Math.max(a.x, c.x), width)
      const bottom = this.alignToPixels(Math.max(a.y, c.y), width)
      if (right - left < 0.01 || bottom - top < 0.01) this.canvas.drawLine(left, top, right, bottom, paint)
      else this.canvas.drawRect4f(left, top, right, bottom, paint)
      return
    }
    if (y === 0 || x === 0) {
      this.canvas.drawLine(a.x, a.y, c.x, c.y, paint)
      return
    }
    const corners = Float32Array.of(a.x, a.y, b.x, b.y, c.x, c.y, d.x, d.y, a.x, a.y)
    this.canvas.drawPoints(this.kit.PointMode.Polygon, corners, paint)
  }

  /** Draws a path given in a layer's coordinates. The line width is the same at every zoom. */
  strokePath(matrix: Matrix, path: PathData, color: string, width = 1) {
    const { x, y, zoom } = this.instance.camera
    const onScreen = multiply({ m00: zoom, m01: 0, m02: x, m10: 0, m11: zoom, m12: y }, matrix)
    fillPath(this.canvas, transformPath(path, onScreen), this.strokePaint(color, width))
  }

  drawRect(box: Box, fill: string | null, stroke: string | null = null, radius = 0) {
    const r = this.ratio
    const left = Math.round(box.x * r) / r
    const top = Math.round(box.y * r) / r
    const right = Math.round((box.x + box.width) * r) / r
    const bottom = Math.round((box.y + box.height) * r) / r
    const draw = (inset: number, paint: Paint) => {
      const rect = [left + inset, top + inset, right - inset, bottom - inset]
      if (radius) this.canvas.drawRRect(this.kit.RRectXY(rect, radius, radius), paint)
      else this.canvas.drawRect(rect, paint)
    }
    if (fill) draw(0, this.fillPaint(fill))
    if (stroke) draw(0.5, this.strokePaint(stroke))
  }

  drawCircle(x: number, y: number, radius: number, fill: string, stroke?: string) {
    this.canvas.drawCircle(x, y, radius, this.fillPaint(fill))
    if (stroke) this.canvas.drawCircle(x, y, radius - 0.5, this.strokePaint(stroke))
  }

  /** Draws a text. (x, y) is the start of its baseline. */
  drawText(text: string, x: number, y: number, color: string, size = 11, isBold = false) {
    const layout = this.#layout(text, size, isBold)
    const faces = typefacesOf(this.kit)
    const paint = this.fillPaint(color)
    const baseline = layout.lines[0]?.baseline ?? size
    drawWithColorShader(this.kit, paint, () => {
      for (const run of layout.runs) {
        const { ids, positions, instance, size } = run
        if (!ids.length) continue
        if (instance.outlined) {
          const place = { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y - baseline }
          fillPath(this.canvas, transformPath(outlineOfRun(run), place), paint)
        } else
          this.canvas.drawGlyphs(ids, positions, x, y - baseline, faces.fontAtSize(instance, size), paint)
      }
    })
  }

  /**
   * Draws a label only if that is fast, and returns whether it did. Labels that were drawn before are fast; the first
   * time takes a hundred times as long.
   */
  drawTruncatedTextIfFast(place: PositionedText, maxWidth: number, color: string, size = 11): boolean {
    // fast case: if the whole name fits, only its cached image is drawn
    if (this.stamps?.drawIfCached(this, place, color, size, maxWidth)) return true
    if (!this.#isFastToDraw(place.text, maxWidth, size)) return false
    this.drawTruncatedText(place, maxWidth, color, size)
    return true
  }

  #isFastToDraw(text: string, width: number, size: number): boolean {
    if (!this.#texts.get(size)?.has(text)) return false
    // no image is needed if no character fits, and none is used for right-to-left text
    return (
      !this.stamps || this.stamps.has(text, size, this.ratio) || !this.#cutToWidth(text, width, size)?.end
    )
  }

  /** Draws a text that stays the same over many frames, shortened to a width that may change. */
  drawTruncatedText({ text, x, y }: PositionedText, maxWidth: number, color: string, size = 11) {
    const { stamps } = this
    const cut = stamps && this.#cutToWidth(text, maxWidth, size)
    // a shortened text is drawn with a part of the whole text's image
    if (cut?.end === text.length && stamps!.draw(this, { text, x, y }, color, size)) return
    if (cut?.end === 0) return
    if (cut && cut.end < text.length && stamps!.draw(this, { text, x, y }, color, size, cut.x)) {
      stamps!.draw(this, { text: '…', x: x + cut.x, y }, color, size)
      return
    }
    const short = this.truncateToWidth(text, maxWidth, size)
    if (short) this.drawText(short, x, y, color, size)
  }

  measure(text: string, size = 11, strong = false): number {
    return this.#layout(text, size, strong).width
  }

  /** Shortens a text with "…" to a width. Returns an empty text if not even one character fits. */
  truncateToWidth(text: string, maxWidth: number, size = 11): string {
    const cut = this.#cutToWidth(text, maxWidth, size)
    if (!cut) return this.#shortenByTrial(text, maxWidth, size)
    if (cut.end === text.length) return text
    return cut.end ? `${text.slice(0, cut.end).trimEnd()}…` : ''
  }

  /**
   * Returns where to cut a text so that it fits with "…" after it. Uses the character positions of the whole text, as
   * measuring each shorter version would take longer than drawing. Null for right-to-left text, where that doesn't
   * work.
   */
  #cutToWidth(text: string, width: number, size: number): TextCut | null {
    const layout = this.#layout(text, size)
    if (layout.width <= width) return { end: text.length, x: layout.width }
    // reuse the last result, because every frame needs the same cut
    const last = this.#cuts.get(layout)
    if (last?.width === width) return last.cut
    const cut = this.#computeCut(layout, text, width, size)
    this.#cuts.set(layout, { width, cut })
    return cut
  }

  #computeCut({ runs }: TextLayout, text: string, width: number, size: number): TextCut | null {
    const room = width - this.measure('…', size)
    const cut = { end: 0, x: 0 }
    for (const { clusters, advances, x, level, to } of runs) {
      if (level > 0) return null
      let pen = x
      for (let i = 0; i < advances.length; i++) {
        pen += advances[i]!
        if (pen > room) return cut
        const next = clusters[i + 1] ?? to
        if (next !== clusters[i]) cut.end = next
        if (text[clusters[i]!] !== ' ') cut.x = pen
      }
    }
    return cut
  }

  #shortenByTrial(text: string, width: number, size: number): string {
    let low = 0
    let high = text.length
    while (low < high) {
      const middle = (low + high + 1) >> 1
      if (this.measure(`${text.slice(0, middle).trimEnd()}…`, size) <= width) low = middle
      else high = middle - 1
    }
    return low ? `${text.slice(0, low).trimEnd()}…` : ''
  }

  #layout(text: string, size: number, strong = false): TextLayout {
    const kind = strong ? -size : size
    let texts = this.#texts.get(kind)
    if (!texts) this.#texts.set(kind, (texts = new Map()))
    let layout = texts.get(text)
    if (!layout) {
      // remove only the oldest, as the next frame needs most of them
      if (texts.size >= MAX_CACHED_TEXTS) texts.delete(texts.keys().next().value!)
      layout = layOutLabel(
        specForLabel(text.replace(/[\n\u2028]/g, ' '), { fontSize: size, ...(strong && MEDIUM_WEIGHT) }),
      )
      texts.set(text, layout)
    }
    return layout
  }

  /** Clears cached texts after fonts were loaded, which may contain characters that were missing before. */
  fontsChanged() {
    this.#texts.clear()
    this.stamps?.clear()
  }

  destroy() {
    this.#fill.delete()
    this.#line.delete()
  }
}
