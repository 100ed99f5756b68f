import { type Ink, inkOf, layInk } from '../paint/pixels.ts'
import type { Surfaces } from '../paint/surfaces.ts'
import type { CanvasPen, PlacedText } from './pen.ts'

const MOST = 1000
/** Device pixels around the letters. */
const RIM = 2

interface Stamp {
  ink: Ink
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
  /** By text, for each way to draw it. */
  readonly #kept = new Map<string, Map<string, Stamp>>()
  #count = 0
  /** The way of the last one: the next is most likely drawn alike. */
  #style = { color: '', size: 0, ratio: 0, theme: '', stamps: new Map<string, Stamp>() }

  constructor(readonly surfaces: Surfaces) {}

  /** Before each frame: once there are many, those that the last one didn't show go. */
  sweep() {
    if (this.#count < MOST) return
    for (const stamps of this.#kept.values())
      for (const [text, stamp] of stamps) {
        if (!stamp.shown && stamps.delete(text)) this.#count--
        stamp.shown = false
      }
  }

  /** `width`: only so much of it shows. False when there are too many texts to keep another one. */
  draw(pen: CanvasPen, { text, x, y }: PlacedText, color: string, size: number, width?: number): boolean {
    const { ratio, room } = pen
    const stamps = this.#styled(color, size, ratio, pen.instance.theme)
    let stamp = stamps.get(text) ?? null
    if (!stamp && this.#count < MOST) {
      stamp = this.#make(pen, text, color, size)
      if (stamp) stamps.set(text, stamp)
      if (stamp) this.#count++
    }
    if (!stamp || !room) return false
    stamp.shown = true
    const [left, top] = [Math.round(x * ratio) - RIM, Math.round(y * ratio) - stamp.baseline]
    layInk(room, stamp.ink, left, top, width && RIM + Math.round(width * ratio))
    return true
  }

  #styled(color: string, size: number, ratio: number, theme: string): Map<string, Stamp> {
    const last = this.#style
    if (last.color === color && last.size === size && last.ratio === ratio && last.theme === theme)
      return last.stamps
    const key = `${color} ${size} ${ratio} ${theme}`
    const stamps = this.#kept.get(key) ?? new Map<string, Stamp>()
    this.#kept.set(key, stamps)
    this.#style = { color, size, ratio, theme, stamps }
    return stamps
  }

  #make(pen: CanvasPen, text: string, color: string, size: number): Stamp | null {
    const { canvas, ratio } = pen
    const { surfaces } = this
    const baseline = Math.ceil(size * 1.2 * ratio) + RIM
    const width = Math.ceil(pen.measure(text, size) * ratio) + 2 * RIM
    const sheet = surfaces.sheet(width, baseline + Math.ceil((size * ratio) / 2), true)
    if (!sheet) return null
    const into = sheet.getCanvas()
    into.clear(pen.kit.TRANSPARENT)
    into.scale(ratio, ratio)
    pen.begin(into, ratio)
    pen.text(text, RIM / ratio, baseline / ratio, color, size)
    pen.begin(canvas, ratio)
    const ink = inkOf(surfaces.pixels!(sheet), width)
    surfaces.release(sheet)
    return { ink, baseline, shown: true }
  }

  clear() {
    this.#kept.clear()
    this.#style.stamps = new Map()
    this.#style.color = ''
    this.#count = 0
  }
}
