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
}

/**
 * Pictures of texts that every frame shows, such as the names of frames. Where the processor draws, laying them down
 * takes a tenth of the time that their letters take.
 */
export class Stamps {
  readonly #kept = new Map<string, Stamp | null>()

  constructor(readonly surfaces: Surfaces) {}

  draw(pen: CanvasPen, { text, x, y }: PlacedText, color: string, size: number) {
    const { canvas, ratio, instance } = pen
    const key = `${text} ${color} ${size} ${ratio} ${instance.theme}`
    let stamp = this.#kept.get(key)
    if (stamp === undefined) {
      if (this.#kept.size >= MOST) this.clear()
      this.#kept.set(key, (stamp = this.#make(pen, text, color, size)))
    }
    if (!stamp) return pen.text(text, x, y, color, size)
    const [left, top] = [Math.round(x * ratio) - RIM, Math.round(y * ratio) - stamp.baseline]
    this.surfaces.lay(canvas, stamp.sheet, left, top)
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
    return { sheet, baseline }
  }

  clear() {
    for (const stamp of this.#kept.values()) if (stamp) this.surfaces.release(stamp.sheet)
    this.#kept.clear()
  }
}
