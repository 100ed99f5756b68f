import { E_INTERNAL, E_INVALID, type NodeRecord, type Status } from '../../engine.ts'
import { blankDocument } from '../../fixture.ts'
import { hooks } from '../../hooks.ts'
import type { EngineInstance } from '../../instance.ts'
import { paintMasked } from '../../look/masks.ts'
import { type EngineExports, loadEngine } from '../../module/exports.ts'
import { drawPixels, pictureLook } from '../../out/pixels.ts'
import { pageGround } from '../../out/thumbnails.ts'
import { texts } from '../../text/texts.ts'

export const WIDTH = 480
export const HEIGHT = 320

/** Time stands still but for what work is said to take, so that every run is the same. */
export const clock = { now: 1000, perLook: 0.01 }

let exports: EngineExports

/** Loads the engine for pictures in Node.js. Time and chance are its own from then on. */
export async function startStage(): Promise<void> {
  exports = await loadEngine()
  const { fonts } = texts()
  for (const style of ['Regular', 'Medium', 'Semi Bold', 'Bold']) fonts.bind('Inter', style, 0)
  fonts.bind('Inter', 'Italic', 1)
  performance.now = () => (clock.now += clock.perLook)
  globalThis.ImageData = class {
    constructor(
      readonly data: Uint8ClampedArray,
      readonly width: number,
      readonly height: number,
    ) {}
  } as never
  // what isn't about pages (titles, handles) is drawn anew in each frame
  hooks.chrome = hooks.chrome.filter(({ name }) => name === 'pictures')
}

/** The canvas of a page, as far as the engine knows it. */
class Canvas {
  width = WIDTH
  height = HEIGHT
  pixels = new Uint8ClampedArray(WIDTH * HEIGHT * 4)

  getContext() {
    return {
      putImageData: (
        { data, width }: ImageData,
        _x: number,
        _y: number,
        left: number,
        top: number,
        across: number,
        down: number,
      ) => {
        const right = Math.min(this.width, left + across)
        for (let y = Math.max(0, top); y < Math.min(this.height, top + down); y++)
          this.pixels.set(
            data.subarray((y * width + left) * 4, (y * width + right) * 4),
            (y * this.width + left) * 4,
          )
      },
    }
  }
}

/** An engine and its canvas, driven as a page drives them. */
export class Stage {
  readonly canvas = new Canvas()
  readonly it: EngineInstance
  readonly #handle: number
  /** What its calls and frames ran into. */
  readonly failures: string[] = []
  #beat = () => {}

  constructor() {
    const options = { sessionID: 1, theme: 'LIGHT', wire: 'kiwi', gfx: 'software' }
    const { setInterval } = globalThis
    globalThis.setInterval = ((beat: () => void) => {
      this.#beat = beat
    }) as never
    this.#handle = exports.call('create', this.canvas, options) as number
    globalThis.setInterval = setInterval
    this.it = exports.call('instance', this.#handle) as EngineInstance
    this.call('setViewport', WIDTH, HEIGHT, 1, WIDTH, HEIGHT)
  }

  call(name: string, ...args: unknown[]): unknown {
    const answer = exports.call(name, this.#handle, ...args)
    const status = (answer as { status?: Status } | null)?.status ?? answer
    // a read that fails answers as if nothing were there
    if (status === E_INTERNAL || (this.it.lastError && status !== E_INVALID))
      this.failures.push(`${name}: ${exports.lastError()}`)
    // frames that follow a refused call are no part of it
    this.it.lastError = ''
    exports.call('takeEvents', this.#handle)
    return answer
  }

  /** Paints until the engine wants no more frames. */
  paint() {
    for (let frame = 0; exports.call('needsFrame', this.#handle); frame++) {
      if (frame > 500) {
        this.failures.push('never done painting')
        return
      }
      this.#frame()
      clock.now += 16
    }
  }

  frames(count: number) {
    for (let i = 0; i < count; i++) this.#frame()
  }

  #frame() {
    // carets and points under the hand lie over the page
    if (this.it.mode) this.it.mode.draw = undefined
    if (exports.call('tick', this.#handle)) this.call('render')
    exports.call('takeEvents', this.#handle)
  }

  /** The picture once everything rests, from the pixels that were kept. */
  rested(): Uint8ClampedArray {
    clock.now += 200
    this.it.redraw()
    this.paint()
    return this.canvas.pixels.slice()
  }

  /** The same picture with nothing kept. */
  anew(): Uint8ClampedArray {
    exports.call('purgeMemory', this.#handle)
    return this.rested()
  }

  /** Another engine that has just opened the same document and looks at the same place. */
  fresh(): Stage {
    const { it } = this
    const other = new Stage()
    other.call('load', blankDocument())
    const { theme, view, insets, focus, camera } = it
    Object.assign(other.it, { theme, view, insets, focus, camera })
    // an empty frame ahead: the first one at a zoom isn't kept
    other.paint()
    other.call('loadKiwi', this.call('encodeDocumentKiwi'), { page: it.shownPage?.key })
    return other
  }

  /** The view as the painters alone make it: layer by layer, with nothing left out or kept. */
  painted(): Uint8ClampedArray | null {
    const { camera, view, focus, theme } = this.it
    const { x, y, zoom } = camera
    // from far the canvas shows less, and in the dark another ground
    if (zoom < 0.7 || view.pixelPreview || focus || theme === 'DARK') return null
    if (view.outlines || view.frameOutlines || view.maskOutlines) return null
    const page = this.it.shownPage
    if (!page || page.rec.backgroundEnabled === false) return null
    const [left, top] = [Math.round(x), Math.round(y)]
    const part = { x: -left / zoom, y: -top / zoom, width: WIDTH / zoom, height: HEIGHT / zoom }
    const look = pictureLook(this.it, zoom)
    Object.assign(look, { leaves: false, view })
    try {
      return drawPixels(part, WIDTH, HEIGHT, pageGround(page), false, (canvas) =>
        paintMasked(canvas, page.children, look),
      )!.pixels
    } catch (error) {
      this.failures.push(`painting: ${error}`)
      return null
    }
  }

  /** All that can be read of the layers. */
  read(): Map<string, string> {
    const pages = (this.call('pages') as { guid: string }[]).map(({ guid }) => guid)
    const rows = this.call('readNodes', pages, { subtree: true, childIds: true }) as NodeRecord[]
    return new Map(rows.map(({ editInfo, ...row }) => [row.guid, JSON.stringify(row, rounded)]))
  }

  /** Half a minute goes by. */
  idle() {
    clock.now += 31_000
    this.#beat()
  }

  end() {
    exports.call('destroy', this.#handle)
  }
}

/** Records keep numbers of 32 bits, layout counts with 64 and in hundredths; and the order of fields says nothing. */
const rounded = (field: string, value: unknown) => {
  if (field === 'vectorNetworkBlob') return undefined
  if (typeof value === 'number') return Math.round(value * 20) / 20 + 0
  if (typeof value === 'bigint') return `${value}`
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return value
  const fields = Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1))
  return Object.fromEntries(fields)
}
