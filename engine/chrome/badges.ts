import type { Surface } from 'canvaskit-wasm'
import type { Surfaces } from '../paint/surfaces.ts'
import type { CanvasPen } from './pen.ts'

/** px around a pointer, for its line. */
const RIM = 2
/** px that a name takes at most. */
const WIDEST = 240

interface Badge {
  sheet: Surface
  shown: boolean
}

/**
 * Pictures of people's pointers with their names. With fifty people in a file each frame moves fifty of them: laying
 * down a picture takes a tenth of the time that drawing one takes.
 */
export class Badges {
  readonly #kept = new Map<string, Badge>()

  constructor(readonly surfaces: Surfaces) {}

  /** Before each frame: whoever wasn't in the last one has left, or has another name. */
  sweep() {
    for (const [key, badge] of this.#kept) {
      if (!badge.shown) {
        this.surfaces.release(badge.sheet)
        this.#kept.delete(key)
      }
      badge.shown = false
    }
  }

  draw(pen: CanvasPen, name: string, color: string, x: number, y: number) {
    const { canvas, ratio } = pen
    const key = `${ratio} ${color} ${name}`
    let badge = this.#kept.get(key)
    if (!badge) {
      const sheet = this.#make(pen, name, color)
      if (!sheet) return
      this.#kept.set(key, (badge = { sheet, shown: true }))
    }
    badge.shown = true
    const rim = Math.round(RIM * ratio)
    canvas.save()
    // sheets are laid at whole pixels of the screen
    canvas.scale(1 / ratio, 1 / ratio)
    this.surfaces.lay(canvas, badge.sheet, Math.round(x * ratio) - rim, Math.round(y * ratio) - rim)
    canvas.restore()
  }

  #make(pen: CanvasPen, given: string, color: string): Surface | null {
    const { kit, canvas, ratio } = pen
    const name = pen.fitted(given, WIDEST)
    const chip = name ? pen.measure(name, 11) + 16 : 0
    const width = Math.ceil((Math.max(14, chip + 12) + 2 * RIM) * ratio)
    const sheet = this.surfaces.sheet(width, Math.ceil((38 + 2 * RIM) * ratio), true)
    if (!sheet) return null
    const into = sheet.getCanvas()
    into.clear(kit.TRANSPARENT)
    into.translate(Math.round(RIM * ratio), Math.round(RIM * ratio))
    into.scale(ratio, ratio)
    pen.begin(into, ratio)
    drawPointer(pen, color)
    if (name) {
      pen.rect({ x: 12, y: 16, width: chip, height: 22 }, color, null, 4)
      pen.text(name, 20, 31, '#ffffff', 11)
    }
    pen.begin(canvas, ratio)
    return sheet
  }

  clear() {
    for (const { sheet } of this.#kept.values()) this.surfaces.release(sheet)
    this.#kept.clear()
  }
}

/** Its tip is at the origin. */
function drawPointer(pen: CanvasPen, color: string) {
  const { canvas, kit } = pen
  const points = [0, 15, 4.2, 11.4, 7, 17, 9.6, 15.8, 6.9, 10.3, 12, 10.3]
  const lines = points.flatMap((at, i) => (i % 2 ? [] : [kit.LINE_VERB, at, points[i + 1]!]))
  const path = kit.Path.MakeFromCmds([kit.MOVE_VERB, 0, 0, ...lines, kit.CLOSE_VERB])
  if (!path) return
  canvas.drawPath(path, pen.fill(color))
  canvas.drawPath(path, pen.stroke('#ffffff', 1))
  path.delete()
}
