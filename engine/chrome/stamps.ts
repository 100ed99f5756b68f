import type { Surface } from 'canvaskit-wasm'
import type { Surfaces } from '../paint/surfaces.ts'
import type { CanvasPen, PlacedText } from './pen.ts'

const MOST = 1000
/** Device pixels around the letters. */
const RIM = 2

interface Stamp {
  sheet: Surface
  /** From its corner to the start of the baseline, in device pixels. */
  baseline: number
  /** Since the last sweep. */
  shown: boolean
}

/**
 * Pictures of texts that every frame shows, such as the names of frames. Where the processor draws, laying them down
 * takes a tenth of the time that their letters take.
 */
export class Stamps {
  readonly #kept = new Map<string, Stamp>()

  constructor(readonly surfaces: Surfaces) {}

  /** Before each frame: once there are many, those that the last one didn't show go. */
  sweep() {
    if (this.#kept.size < MOST) return
    for (const [key, stamp] of this.#kept) {
      if (!stamp.shown) {
        this.surfaces.release(stamp.sheet)
        this.#kept.delete(key)
      }
      stamp.shown = false
    }
  }

  /** `width`: only so much of it shows. False when there are too many texts to keep another one. */
  draw(pen: CanvasPen, { text, x, y }: PlacedText, color: string, size: number, width?: number): boolean {
    const { canvas, ratio, instance } = pen
    const key = `${text} ${color} ${size} ${ratio} ${instance.theme}`
    let stamp = this.#kept.get(key) ?? null
    if (!stamp && this.#kept.size < MOST) {
      stamp = this.#make(pen, text, color, size)
      if (stamp) this.#kept.set(key, stamp)
    }
    if (!stamp) return false
    stamp.shown = true
    const [left, top] = [Math.round(x * ratio) - RIM, Math.round(y * ratio) - stamp.baseline]
    this.surfaces.lay(canvas, stamp.sheet, left, top, width && RIM + Math.round(width * ratio))
    return true
  }

  #make(pen: CanvasPen, text: string, color: string, size: number): Stamp | null {
    const { canvas, ratio } = pen
    const baseline = Math.ceil(size * 1.2 * ratio) + RIM
    const width = Math.ceil(pen.measure(text, size) * ratio) + 2 * RIM
    const sheet = this.surfaces.sheet(width, baseline + Math.ceil((size * ratio) / 2), true)
    if (!sheet) return null
    const into = sheet.getCanvas()
    into.clear(pen.kit.TRANSPARENT)
    into.scale(ratio, ratio)
    pen.begin(into, ratio)
    pen.text(text, RIM / ratio, baseline / ratio, color, size)
    pen.begin(canvas, ratio)
    return { sheet, baseline, shown: true }
  }

  clear() {
    for (const stamp of this.#kept.values()) this.surfaces.release(stamp.sheet)
    this.#kept.clear()
  }
}
