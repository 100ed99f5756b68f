import type { Surface } from 'canvaskit-wasm'
import type { Surfaces } from '../paint/surfaces.ts'
import type { CanvasPen } from './pen.ts'

/** Margin around the image of a pointer, for its outline. In CSS pixels. */
const IMAGE_MARGIN = 2
/** Maximum width of a user's name next to the pointer, in CSS pixels. */
const MAX_NAME_WIDTH = 240

interface PointerImage {
  sheet: Surface
  shown: boolean
}

/**
 * Draws other users' pointers and names from cached images, which takes a tenth of the time. With 50 people in a file,
 * up to 50 pointers move in each frame.
 */
export class PointerImages {
  readonly #kept = new Map<string, PointerImage>()

  constructor(readonly surfaces: Surfaces) {}

  /** Frees the images of users who have left or changed their names. Runs before each frame. */
  freeUnused() {
    for (const [key, badge] of this.#kept) {
      if (!badge.shown) {
        this.surfaces.release(badge.sheet)
        this.#kept.delete(key)
      }
      badge.shown = false
    }
  }

  draw(pen: CanvasPen, userName: string, color: string, x: number, y: number) {
    const { canvas, ratio } = pen
    const key = `${ratio} ${color} ${userName}`
    let badge = this.#kept.get(key)
    if (!badge) {
      const sheet = this.#make(pen, userName, color)
      if (!sheet) return
      this.#kept.set(key, (badge = { sheet, shown: true }))
    }
    badge.shown = true
    const rim = Math.round(IMAGE_MARGIN * ratio)
    canvas.save()
    // images must be drawn at whole device pixels to stay sharp
    canvas.scale(1 / ratio, 1 / ratio)
    this.surfaces.drawOnScreen(canvas, badge.sheet, Math.round(x * ratio) - rim, Math.round(y * ratio) - rim)
    canvas.restore()
  }

  #make(pen: CanvasPen, given: string, color: string): Surface | null {
    const { kit, canvas, ratio } = pen
    const name = pen.truncateToWidth(given, MAX_NAME_WIDTH)
    const chip = name ? pen.measure(name, 11) + 16 : 0
    const width = Math.ceil((Math.max(14, chip + 12) + 2 * IMAGE_MARGIN) * ratio)
    const sheet = this.surfaces.createSurface(width, Math.ceil((38 + 2 * IMAGE_MARGIN) * ratio), true)
    if (!sheet) return null
    const into = sheet.getCanvas()
    into.clear(kit.TRANSPARENT)
    into.translate(Math.round(IMAGE_MARGIN * ratio), Math.round(IMAGE_MARGIN * ratio))
    into.scale(ratio, ratio)
    pen.begin(into, ratio)
    drawPointer(pen, color)
    if (name) {
      pen.drawRect({ x: 12, y: 16, width: chip, height: 22 }, color, null, 4)
      pen.drawText(name, 20, 31, '#ffffff', 11)
    }
    pen.begin(canvas, ratio)
    return sheet
  }

  clear() {
    for (const { sheet } of this.#kept.values()) this.surfaces.release(sheet)
    this.#kept.clear()
  }
}

/** Draws the arrow of a pointer, with its tip at the origin. */
function drawPointer(pen: CanvasPen, color: string) {
  const { canvas, kit } = pen
  const points = [0, 15, 4.2, 11.4, 7, 17, 9.6, 15.8, 6.9, 10.3, 12, 10.3]
  const lines = points.flatMap((at, i) => (i % 2 ? [] : [kit.LINE_VERB, at, points[i + 1]!]))
  const path = kit.Path.MakeFromCmds([kit.MOVE_VERB, 0, 0, ...lines, kit.CLOSE_VERB])
  if (!path) return
  canvas.drawPath(path, pen.fillPaint(color))
  canvas.drawPath(path, pen.strokePaint('#ffffff', 1))
  path.delete()
}
