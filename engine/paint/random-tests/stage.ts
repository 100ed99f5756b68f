import { E_INTERNAL, E_INVALID, type NodeRecord, type Status } from '../../engine.ts'
import { drawPixels, pictureLook } from '../../export/pixels.ts'
import { pageBackgroundOf } from '../../export/thumbnails.ts'
import { blankDocument } from '../../fixture.ts'
import { hooks } from '../../hooks.ts'
import type { EngineInstance } from '../../instance.ts'
import { paintLayersWithMasks } from '../../look/masks.ts'
import { type EngineExports, loadEngine } from '../../module/exports.ts'
import { texts } from '../../text/texts.ts'

export const WIDTH = 480
export const HEIGHT = 320

/**
 * Simulated clock. Each reading of `performance.now()` advances it by `perLook` milliseconds, so that every run is
 * identical.
 */
export const clock = { now: 1000, perLook: 0.01 }

let exports: EngineExports

/** Loads the engine in Node.js and replaces `performance.now()` by the simulated clock. */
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
  // remove overlays such as titles and handles, which aren't cached and would only add to the comparison
  hooks.chrome = hooks.chrome.filter(({ name }) => name === 'pictures')
}

/** A minimal replacement for the browser's canvas element that stores the pixels drawn to it. */
class FakeCanvas {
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

/** An engine with a simulated canvas, driven as the application drives it. */
export class TestStage {
  readonly canvas = new FakeCanvas()
  readonly it: EngineInstance
  readonly #handle: number
  /** Errors that calls and frames have caused. */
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
    // a failed read returns an empty result, so look for its error as well
    if (status === E_INTERNAL || (this.it.lastError && status !== E_INVALID))
      this.failures.push(`${name}: ${exports.lastError()}`)
    // reset the error, so that it isn't attributed to later frames
    this.it.lastError = ''
    exports.call('takeEvents', this.#handle)
    return answer
  }

  /** Paints frames until the engine needs no more. */
  paintUntilDone() {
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
    // hide the active tool's overlays, such as the text caret
    if (this.it.mode) this.it.mode.draw = undefined
    if (exports.call('tick', this.#handle)) this.call('render')
    exports.call('takeEvents', this.#handle)
  }

  /** Waits until everything is painted and returns the canvas's pixels. Cached pixels are reused. */
  pixelsAtRest(): Uint8ClampedArray {
    clock.now += 200
    this.it.redraw()
    this.paintUntilDone()
    return this.canvas.pixels.slice()
  }

  /** Empties all caches and returns the canvas's pixels after a full repaint. */
  anew(): Uint8ClampedArray {
    exports.call('purgeMemory', this.#handle)
    return this.pixelsAtRest()
  }

  /** Creates a second engine that opens the same document at the same view. */
  openCopy(): TestStage {
    const { it } = this
    const other = new TestStage()
    other.call('load', blankDocument())
    const { theme, view, insets, focus, camera } = it
    Object.assign(other.it, { theme, view, insets, focus, camera })
    // paint an empty frame first, because the first frame at a new zoom isn't cached
    other.paintUntilDone()
    other.call('loadKiwi', this.call('encodeDocumentKiwi'), { page: it.shownPage?.key })
    return other
  }

  /**
   * Renders the view as an export does, without caches and shortcuts, for comparison. Returns null for views that
   * exports can't reproduce.
   */
  renderAsExport(): Uint8ClampedArray | null {
    const { camera, view, focus, theme } = this.it
    const { x, y, zoom } = camera
    // the canvas simplifies layers at low zoom and changes the page colour in the dark theme
    if (zoom < 0.7 || view.pixelPreview || focus || theme === 'DARK') return null
    if (view.outlines || view.frameOutlines || view.maskOutlines) return null
    const page = this.it.shownPage
    if (!page || page.rec.backgroundEnabled === false) return null
    const [left, top] = [Math.round(x), Math.round(y)]
    const part = { x: -left / zoom, y: -top / zoom, width: WIDTH / zoom, height: HEIGHT / zoom }
    const look = pictureLook(this.it, zoom)
    Object.assign(look, { leaves: false, view })
    try {
      return drawPixels(part, WIDTH, HEIGHT, pageBackgroundOf(page), false, (canvas) =>
        paintLayersWithMasks(canvas, page.children, look),
      )!.pixels
    } catch (error) {
      this.failures.push(`painting: ${error}`)
      return null
    }
  }

  /** Returns the data of all layers by id, as JSON. */
  readAllLayers(): Map<string, string> {
    const pages = (this.call('pages') as { guid: string }[]).map(({ guid }) => guid)
    const rows = this.call('readNodes', pages, { subtree: true, childIds: true }) as NodeRecord[]
    return new Map(rows.map(({ editInfo, ...row }) => [row.guid, JSON.stringify(row, rounded)]))
  }

  /** Advances the clock by 31 seconds and runs the periodic release of unused memory. */
  idle() {
    clock.now += 31_000
    this.#beat()
  }

  end() {
    exports.call('destroy', this.#handle)
  }
}

/**
 * Rounds numbers and sorts fields for comparison: records store 32-bit numbers while layout computes with 64 bits, and
 * the order of fields doesn't matter.
 */
const rounded = (field: string, value: unknown) => {
  if (field === 'vectorNetworkBlob') return undefined
  if (typeof value === 'number') return Math.round(value * 20) / 20 + 0
  if (typeof value === 'bigint') return `${value}`
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return value
  const fields = Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1))
  return Object.fromEntries(fields)
}
