import { type RefObject, useEffect, useRef } from 'react'
import type { Engine, PresentState } from '../../../engine/index.ts'
import { readDeviceValue, writeDeviceValue } from '../device-storage.ts'

/**
 * Lets a prototype on a phone scroll like a website. The page itself scrolls, and the canvas, which is only slightly
 * higher than the window, is moved along. Bands (horizontal strips) of the prototype above and below the canvas are
 * painted in advance, so that fast scrolling never shows an empty page.
 */

/**
 * How much higher the canvas is than the window, in CSS px. When the page has scrolled by half of this, the canvas is
 * moved.
 */
const OVERSCAN = 320
/** Maximum height of a band, a strip of the prototype that is painted in advance. In CSS px. */
const MAX_BAND_HEIGHT = 1024
/** Number of bands to keep above the visible part of the prototype, and as many below it. */
const BANDS_PER_SIDE = 6
/** Maximum resolution of the bands, in device pixels per CSS px. */
const MAX_BAND_RESOLUTION = 1.5
const [SOON_MS, AFTER_SCROLL_MS, AFTER_CHANGE_MS, OVERLAY_MS] = [50, 200, 300, 500]

const colorKey = () => `quorix-present-bg:${new URLSearchParams(location.search).get('file') ?? ''}`
const readPresentBg = (): string | null => readDeviceValue(colorKey())
function writePresentBg(color: string) {
  if (readPresentBg() !== color) writeDeviceValue(colorKey(), color)
}

/**
 * Sets the page's background colour, which phone browsers also use for their own bars. Returns a function that restores
 * the former colours.
 */
function overridePageColor(color: string | null): () => void {
  const { documentElement: root, body, head } = document
  const before = [root.style.background, body.style.background]
  const viewport = document.querySelector<HTMLMetaElement>('meta[name="viewport"]')
  const content = viewport?.content ?? ''
  if (viewport && !content.includes('viewport-fit')) viewport.content = `${content}, viewport-fit=cover`
  let tag = document.querySelector<HTMLMetaElement>('meta[name="theme-color"]')
  const made = !tag && color !== null
  const theme = tag?.content ?? ''
  if (color !== null) {
    tag ??= head.appendChild(Object.assign(document.createElement('meta'), { name: 'theme-color' }))
    tag.content = root.style.background = body.style.background = color
  }
  return () => {
    ;[root.style.background, body.style.background] = before as [string, string]
    if (viewport) viewport.content = content
    if (made) tag?.remove()
    else if (tag) tag.content = theme
  }
}

interface Band {
  canvas: HTMLCanvasElement
  fresh: boolean
}

/** Scrolls a prototype with the page instead of inside its canvas. */
class PageScrollController {
  readonly #bands = new Map<number, Band>()
  readonly #layer = document.createElement('div')
  readonly #stop = new AbortController()
  readonly #restore: () => void
  /** The position to which each screen was scrolled when the viewer left it, by screen id. */
  readonly #left = new Map<string, number>()
  #screen: string | null = null
  #last: number | null = null
  #holds = false
  #timer = 0
  #isDrawing = false

  constructor(
    readonly engine: Engine,
    readonly canvas: HTMLCanvasElement,
  ) {
    const { documentElement: root, body } = document
    const app = document.getElementById('root')
    const elements = [root, body, ...(app ? [app] : [])]
    const before = elements.map(({ style }) => [style.overflow, style.height] as const)
    for (const { style } of elements) Object.assign(style, { overflow: 'visible', height: 'auto' })
    root.style.overflow = 'auto'
    this.#restore = () => {
      for (const [i, { style }] of elements.entries()) [style.overflow, style.height] = before[i]!
    }
    this.#layer.className = 'present-bands'
    canvas.before(this.#layer)
    canvas.style.height = `calc(100vh + ${OVERSCAN}px)`
    const { signal } = this.#stop
    const onScroll = () => {
      // if the prototype has layers with a fixed position, redraw the canvas at each scroll event; they would otherwise
      // move with the page
      this.moveCanvasIntoView(this.#holds)
      this.#scheduleBands(AFTER_SCROLL_MS)
    }
    const onResize = () => {
      this.moveCanvasIntoView(true)
      this.#repaintBandsLater()
    }
    addEventListener('scroll', onScroll, { passive: true, signal })
    addEventListener('resize', onResize, { signal })
    engine.onRender = () => {
      if (!this.#isDrawing) this.#repaintBandsLater()
    }
    scrollTo(0, 0)
    this.moveCanvasIntoView(true)
    this.#scheduleBands(AFTER_CHANGE_MS)
  }

  end() {
    const { engine, canvas } = this
    this.#stop.abort()
    clearTimeout(this.#timer)
    for (const at of [...this.#bands.keys()]) this.#removeBand(at)
    this.#layer.remove()
    canvas.style.top = canvas.style.height = ''
    if (!engine.destroyed) {
      engine.onRender = null
      engine.presentSetOptions({ baseScroll: null as never, windowTop: 0 })
    }
    this.#restore()
    scrollTo(0, 0)
  }

  /**
   * Adapts the page to a new state of the prototype. If the state shows another screen, scrolls to where the viewer
   * last left that screen, or to its top.
   */
  adaptToState({ screen, content, viewScale, holds }: PresentState) {
    this.#holds = holds
    const stage = this.canvas.parentElement!
    stage.style.height = `${Math.max(innerHeight, content[1] * (viewScale || 1))}px`
    if (screen === this.#screen) return
    if (this.#screen) this.#left.set(this.#screen, scrollY)
    const isFirst = this.#screen === null
    this.#screen = screen
    if (isFirst) return
    scrollTo(0, (screen && this.#left.get(screen)) || 0)
    this.moveCanvasIntoView(true)
    this.#repaintBandsLater()
  }

  /**
   * Moves the canvas to the visible part of the page. Without `force`, this is only done after the page has scrolled
   * far enough.
   */
  moveCanvasIntoView(force = false) {
    const { engine, canvas } = this
    if (engine.destroyed) return
    const top = Math.round(scrollY + innerHeight / 2 - canvas.clientHeight / 2)
    if (!force && this.#last !== null && Math.abs(top - this.#last) < OVERSCAN / 2) return
    this.#last = top
    this.#scrollTo(top)
    canvas.style.top = `${top}px`
    this.#draw()
  }

  #scrollTo(top: number) {
    const state = this.engine.presentState({ peek: true })
    const scale = state?.viewScale || 1
    this.engine.presentSetOptions({
      baseScroll: [state?.baseScroll[0] ?? 0, top / scale],
      windowTop: (scrollY - top) / scale,
    })
  }

  #draw() {
    this.#isDrawing = true
    this.engine.frameNow()
    this.#isDrawing = false
  }

  #repaintBandsLater() {
    for (const band of this.#bands.values()) band.fresh = false
    this.#scheduleBands(AFTER_CHANGE_MS)
  }

  #scheduleBands(ms: number) {
    clearTimeout(this.#timer)
    this.#timer = window.setTimeout(() => this.#fill(), ms)
  }

  #removeBand(at: number) {
    const canvas = this.#bands.get(at)?.canvas
    this.#bands.delete(at)
    if (!canvas) return
    // setting the size to 0 frees the canvas's memory immediately
    canvas.width = canvas.height = 0
    canvas.remove()
  }

  #fill() {
    const { engine, canvas } = this
    const state = engine.destroyed ? null : engine.presentState({ peek: true })
    if (!state) return
    if (state.overlays.length) return this.#scheduleBands(OVERLAY_MS)
    // the canvas paints a band in one go, so a band can't be higher than the canvas
    const height = Math.min(MAX_BAND_HEIGHT, canvas.clientHeight)
    const middle = Math.floor((scrollY + innerHeight / 2) / height)
    const end = state.content[1] * (state.viewScale || 1)
    const wanted = [middle]
    for (let d = 1; d <= BANDS_PER_SIDE; d++) wanted.push(middle + d, middle - d)
    const needed = wanted.filter((at) => at >= 0 && at * height < end)
    for (const at of [...this.#bands.keys()]) if (!needed.includes(at)) this.#removeBand(at)
    const next = needed.find((at) => !this.#bands.get(at)?.fresh)
    if (next === undefined) return
    this.#paint(next, height)
    this.moveCanvasIntoView(true)
    this.#scheduleBands(SOON_MS)
  }

  #paint(at: number, height: number) {
    const { canvas } = this
    const ratio = canvas.height / Math.max(1, canvas.clientHeight)
    const less = Math.min(1, MAX_BAND_RESOLUTION / ratio)
    const rows = Math.min(canvas.height, Math.round(height * ratio))
    let band = this.#bands.get(at)
    if (!band) {
      const own = this.#layer.appendChild(document.createElement('canvas'))
      own.style.cssText = `top:${at * height}px;height:${height}px`
      this.#bands.set(at, (band = { canvas: own, fresh: false }))
    }
    band.canvas.width = Math.round(canvas.width * less)
    band.canvas.height = Math.round(rows * less)
    this.#scrollTo(at * height)
    this.#draw()
    const { width, height: high } = band.canvas
    band.canvas.getContext('2d')!.drawImage(canvas, 0, 0, canvas.width, rows, 0, 0, width, high)
    band.fresh = true
  }
}

interface Inputs {
  on: boolean
  engine: Engine | null
  canvas: RefObject<HTMLCanvasElement | null>
  state: PresentState | null
}

/**
 * Lets the page scroll the prototype while `on` is set. Returns a function that moves the canvas to the visible part of
 * the page. Call it before a touch is passed to the prototype.
 */
export function usePageScroll({ on: isEnabled, engine, canvas, state }: Inputs): () => void {
  const scroll = useRef<PageScrollController | null>(null)
  const color = state?.active ? state.screenColor : null
  useEffect(() => {
    if (!isEnabled) return
    if (color) writePresentBg(color)
    return overridePageColor(color ?? readPresentBg())
  }, [isEnabled, color])
  useEffect(() => {
    if (!isEnabled || !engine || !canvas.current) return
    const own = new PageScrollController(engine, canvas.current)
    scroll.current = own
    return () => {
      scroll.current = null
      own.end()
    }
  }, [isEnabled, engine, canvas])
  useEffect(() => {
    if (state?.active) scroll.current?.adaptToState(state)
  }, [state])
  const place = useRef(() => scroll.current?.moveCanvasIntoView(true))
  return place.current
}
