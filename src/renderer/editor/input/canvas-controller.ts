import {
  type Engine,
  type EngineEvent,
  KEY_HANDLED,
  MOD_PRIMARY,
  POINTER_CAPTURE,
  POINTER_HANDLED,
  PointerType,
  WHEEL_PINCH,
  WHEEL_TRACKPAD,
} from '../../../../engine/index.ts'
import { isPageVisible } from '../session/scheduling.ts'
import { ContextRestorer, webglContextOf } from './context-restorer.ts'
import { cssCursorFor } from './cursors.ts'
import { modifierFlagsOf } from './keys.ts'
import { pinchToWheelDelta, TouchPinch } from './pinch.ts'
import { type CanvasShortcut, DEFAULT_CANVAS_SHORTCUTS, runCanvasShortcut } from './shortcuts.ts'
import { CanvasTextField, type TextFieldOptions } from './text-field.ts'
import { WheelNormalizer } from './wheel.ts'

/** The longest time between two presses of a double click, in ms. */
const CLICK_MS = 500
/** The largest distance between two presses of a double click, in px. */
const CLICK_DISTANCE = 4
/** The largest distance between two taps of a double tap, in px. */
const TAP_DISTANCE = 10
/**
 * The position that is sent to the engine when the pointer leaves the canvas. No layer is there, so nothing stays
 * highlighted.
 */
const OFF_CANVAS = -100_000
/** The bit of each button in `PointerEvent.buttons`, by its number in `PointerEvent.button`. */
const BUTTON_BITS = [1, 4, 2]
const POINTER_KIND: Readonly<Record<string, number>> = { mouse: 0, pen: 1, touch: 2 }

export interface CanvasControllerOptions extends TextFieldOptions {
  shortcuts?: readonly CanvasShortcut[]
  /** Whether something covers the canvas. Keys then aren't meant for the canvas, even if it has the focus. */
  isCovered?(): boolean
}

/**
 * How long a page must be hidden before it frees the memory of its canvas, in ms. Users who only switch tabs for a
 * moment find the canvas unchanged.
 */
const HIDDEN_CANVAS_MS = 60_000

/**
 * Counts the presses of double and triple clicks. Browsers count differently from each other, and not at all for pens
 * and fingers.
 */
export class ClickCounter {
  last = { t: -1e9, x: 0, y: 0, button: -1, count: 0 }

  countPress(
    timeMs: number,
    x: number,
    y: number,
    button: number,
    browserClickCount: number,
    isTouch: boolean,
  ): number {
    const { last } = this
    const near = timeMs - last.t < CLICK_MS && this.#near(x, y, isTouch) && button === last.button
    const count = Math.max(browserClickCount, near ? last.count + 1 : 1)
    this.last = { t: timeMs, x, y, button, count }
    return count
  }

  /**
   * Starts counting again if the pointer has moved away. A press after a drag is therefore never the second half of a
   * double click, even where the drag began.
   */
  move(x: number, y: number, touch: boolean) {
    if (!this.#near(x, y, touch)) this.last.t = -1e9
  }

  #near(x: number, y: number, touch: boolean) {
    const box = touch ? TAP_DISTANCE : CLICK_DISTANCE
    return Math.abs(x - this.last.x) < box && Math.abs(y - this.last.y) < box
  }
}

/**
 * Connects a canvas element with an engine: passes on the input of pointers, wheels and keys, and keeps cursor, canvas
 * size and WebGL context up to date.
 */
export class CanvasController {
  readonly #clicks = new ClickCounter()
  readonly #wheel = new WheelNormalizer()
  readonly #pinch = new TouchPinch()
  readonly #shortcuts: readonly CanvasShortcut[]
  #cleanups: (() => void)[] = []
  #field: CanvasTextField | null = null
  /** The canvas size that was last passed to the engine. */
  #viewport: Parameters<Engine['setViewport']> | null = null
  /** The mouse button that is held down, as a bit of `PointerEvent.buttons`. 0 if there is none. */
  #heldButton = 0
  /** Whether the pencil or the brush is the current tool. */
  #isDrawingTool = false
  /** The pointer id of the pen that is touching the screen. */
  #activePen: number | null = null
  /**
   * The ids of touches to ignore until they end. They come from the hand that rests on the screen while the user draws
   * with a pen.
   */
  readonly #ignoredTouches = new Set<number>()

  constructor(
    public canvas: HTMLCanvasElement,
    readonly engine: Engine,
    readonly options: CanvasControllerOptions = {},
  ) {
    this.#shortcuts = options.shortcuts ?? DEFAULT_CANVAS_SHORTCUTS
  }

  attach(): () => void {
    const { canvas, engine } = this
    canvas.tabIndex = 0
    canvas.style.touchAction = 'none'
    canvas.style.outline = 'none'
    this.#follow('pointerdown', (event) => this.#onPointerDown(event))
    this.#follow('pointermove', (event) => this.#move(event))
    this.#follow('pointerup', (event) => this.#onPointerUp(event, PointerType.UP))
    this.#follow('pointercancel', (event) => this.#onPointerUp(event, PointerType.CANCEL))
    // Prevent the browser's own reactions to touches. It would repeat each tap as a mouse click, which could press
    // something that the tap has just opened. After a quick swipe, it would also ignore the next tap.
    for (const type of ['touchmove', 'touchend'] as const)
      this.#listenOnCanvas(type, (event) => event.cancelable && event.preventDefault(), { passive: false })
    // If another element captures the pointer, the canvas isn't notified when the button is released. Treat the lost
    // capture as the release.
    this.#follow(
      'lostpointercapture',
      (event) => this.#heldButton && this.#onPointerUp(event, PointerType.UP),
    )
    this.#follow('pointerenter', (event) => void this.#send(PointerType.ENTER, event))
    this.#follow('pointerleave', (event) => this.#onPointerLeave(event))
    this.#listenOnCanvas('wheel', (event) => this.#onWheel(event), { passive: false })
    this.#listenOnCanvas('keydown', (event) => this.#onKeyDown(event))
    this.#listenOnCanvas('keyup', (event) => {
      if (engine.key('up', event.code, event.key, modifierFlagsOf(event)) & KEY_HANDLED)
        event.preventDefault()
    })
    // Panels return the focus to the canvas. If the user is editing a text, move the focus on to the text's hidden
    // field.
    this.#listenOnCanvas('focus', () => engine.textEdit && this.#field?.focus())
    this.#listenOnCanvas('blur', () => engine.blur())
    this.#listenOnCanvas('contextmenu', (event) => event.preventDefault())
    this.#watchContext()
    this.#freeHiddenCanvas()
    this.#cleanups.push(
      engine.onCanvasChange((next) => {
        this.detach()
        this.canvas = next
        this.attach()
      }),
    )
    const blur = () => engine.blur()
    window.addEventListener('blur', blur)
    // With some tools, the user can continue to draw over a panel. The panel then receives the release of the pen, so
    // listen on the whole window.
    const lift = ({ pointerId }: PointerEvent) => {
      if (pointerId === this.#activePen) this.#activePen = null
    }
    for (const type of ['pointerup', 'pointercancel'] as const) {
      window.addEventListener(type, lift, true)
      this.#cleanups.push(() => window.removeEventListener(type, lift, true))
    }
    this.#cleanups.push(
      () => window.removeEventListener('blur', blur),
      engine.onCursor((kind, angle) => {
        this.canvas.style.cursor = cssCursorFor(kind, angle)
      }),
      engine.on('TOOL_CHANGED', ({ tool }) => {
        this.#isDrawingTool = tool === 'PENCIL' || tool === 'BRUSH'
      }),
      engine.on('TEXT_EDIT', (event) => this.#textEdit(event)),
      () => {
        this.#field?.remove()
        this.#field = null
      },
    )
    this.#watchSize()
    engine.setCoalesceMoves(true)
    this.#cleanups.push(() => engine.setCoalesceMoves(false))
    return () => this.detach()
  }

  detach() {
    for (const end of this.#cleanups.splice(0)) end()
  }

  #listenOnCanvas<K extends keyof HTMLElementEventMap>(
    type: K,
    handler: (event: HTMLElementEventMap[K]) => void,
    options?: AddEventListenerOptions,
  ) {
    const { canvas } = this
    canvas.addEventListener(type, handler, options)
    this.#cleanups.push(() => canvas.removeEventListener(type, handler, options))
  }

  // ---------------------------------------------------------------- mouse, pen and touch input

  #follow(
    type: 'lostpointercapture' | `pointer${'down' | 'move' | 'up' | 'cancel' | 'enter' | 'leave'}`,
    handler: (event: PointerEvent) => void,
  ) {
    this.#listenOnCanvas(type, (event) => {
      if (event.pointerType !== 'touch') return handler(event)
      const { pointerId: id } = event
      if (this.#activePen !== null && (type === 'pointerenter' || type === 'pointerdown'))
        this.#ignoredTouches.add(id)
      if (!this.#ignoredTouches.has(id)) return handler(event)
      // This is the last event of a touch, so stop ignoring its id.
      if (type === 'pointerleave') this.#ignoredTouches.delete(id)
    })
  }

  /**
   * Starts a press with a pen. If the user's hand was already resting on the screen, its touches are cancelled and
   * ignored.
   */
  #startPen(event: PointerEvent) {
    this.#activePen = event.pointerId
    const touches = this.#pinch.removeAllTouches()
    for (const id of touches) this.#ignoredTouches.add(id)
    if (touches.length > 0) this.#send(PointerType.CANCEL, event)
  }

  #at(event: MouseEvent): { x: number; y: number } {
    const box = this.canvas.getBoundingClientRect()
    return { x: event.clientX - box.left, y: event.clientY - box.top }
  }

  #send(type: PointerType, event: PointerEvent, at = this.#at(event), buttons = event.buttons): number {
    return this.engine.pointer(
      type,
      at.x,
      at.y,
      event.button,
      buttons,
      modifierFlagsOf(event),
      event.pressure,
      this.#clicks.last.count || 1,
      POINTER_KIND[event.pointerType] ?? 0,
      event.timeStamp,
    )
  }

  #capture({ pointerId }: PointerEvent) {
    try {
      this.canvas.setPointerCapture(pointerId)
    } catch {
      // This fails if the finger or pen was lifted before the page received its press.
    }
  }

  #onPointerDown(event: PointerEvent) {
    const { canvas, engine } = this
    // Move the focus to the canvas before handling the press. This applies a value that was typed into a panel's field,
    // while the layers for which it was typed are still selected.
    if (engine.textEdit) this.#field?.focus()
    else canvas.focus({ preventScroll: true })
    const at = this.#at(event)
    const touch = event.pointerType === 'touch'
    if (event.pointerType === 'pen') this.#startPen(event)
    if (touch) {
      // A second finger starts a pinch, which cancels what the first finger was doing.
      if (this.#pinch.addTouch(event.pointerId, at.x, at.y)) this.#send(PointerType.CANCEL, event)
      if (this.#pinch.isPinching) {
        this.#capture(event)
        event.preventDefault()
        return
      }
    }
    this.#clicks.countPress(event.timeStamp, at.x, at.y, event.button, event.detail, touch)
    this.#heldButton = event.pointerType === 'mouse' ? (BUTTON_BITS[event.button] ?? 0) : 0
    const result = this.#send(PointerType.DOWN, event, at)
    if (result & POINTER_CAPTURE) this.#capture(event)
    if (result & POINTER_HANDLED) event.preventDefault()
    if (engine.textEdit) this.#field?.focus()
  }

  #move(event: PointerEvent) {
    if (event.pointerType === 'touch') {
      const at = this.#at(event)
      const step = this.#pinch.moveTouch(event.pointerId, at.x, at.y)
      if (this.#pinch.isPinching) {
        if (!step) return
        const { engine } = this
        if (step.panX || step.panY) {
          const { x, y, zoom } = engine.getCamera()
          engine.setCamera({ x: x + step.panX, y: y + step.panY, zoom })
        }
        if (step.ratio !== 1)
          engine.wheel(
            step.cx,
            step.cy,
            0,
            pinchToWheelDelta(step.ratio),
            0,
            modifierFlagsOf(event),
            WHEEL_PINCH | WHEEL_TRACKPAD,
          )
        return
      }
    }
    // The button was released without a `pointerup` event, because browsers send none while another button is held
    // down.
    if (this.#heldButton && !(event.buttons & this.#heldButton)) this.#onPointerUp(event, PointerType.UP)
    const at = this.#at(event)
    this.#clicks.move(at.x, at.y, event.pointerType === 'touch')
    // When drawing, include the positions since the last frame. Otherwise quick curves would have corners.
    const between = this.#isDrawingTool ? event.getCoalescedEvents().slice(0, -1) : []
    for (const each of between) this.#send(PointerType.MOVE, each)
    this.#send(PointerType.MOVE, event, at)
  }

  #onPointerUp(event: PointerEvent, type: PointerType) {
    this.#heldButton = 0
    if (event.pointerType === 'touch' && this.#pinch.removeTouch(event.pointerId)) return
    if (this.#send(type, event) & POINTER_HANDLED) event.preventDefault()
  }

  #onPointerLeave(event: PointerEvent) {
    if (event.buttons) return void this.#send(PointerType.LEAVE, event)
    const away = { x: OFF_CANVAS, y: OFF_CANVAS }
    this.#send(PointerType.MOVE, event, away, 0)
    // When a key is pressed, the engine checks what is under the pointer, at the position of the last event. Send a
    // position outside the canvas, so that it finds nothing there.
    this.#send(PointerType.LEAVE, event, away, 0)
  }

  #onWheel(event: WheelEvent) {
    event.preventDefault()
    const at = this.#at(event)
    const { dx, dy, source } = this.#wheel.normalize({
      dx: event.deltaX,
      dy: event.deltaY,
      shift: event.shiftKey,
      ctrl: event.ctrlKey,
      time: event.timeStamp,
    })
    const flags = (event.ctrlKey ? WHEEL_PINCH : 0) | source
    this.engine.wheel(at.x, at.y, dx, dy, event.deltaMode, modifierFlagsOf(event), flags)
  }

  // ---------------------------------------------------------------- keys and text

  #onKeyDown(event: KeyboardEvent) {
    if (event.isComposing || this.options.isCovered?.()) return
    const modifiers = modifierFlagsOf(event)
    const { engine } = this
    if (
      engine.key('down', event.code, event.key, modifiers, event.repeat) & KEY_HANDLED ||
      runCanvasShortcut(this.#shortcuts, event, (modifiers & MOD_PRIMARY) !== 0, engine)
    )
      event.preventDefault()
  }

  #createTextField(): CanvasTextField {
    const field = new CanvasTextField(this.engine, this.options)
    // When a menu is closed, this field gets the focus back. If the command chosen there has ended text editing, move
    // the focus on to the canvas.
    field.element.addEventListener('focus', () => {
      if (!this.engine.textEdit) this.canvas.focus({ preventScroll: true })
    })
    return field
  }

  #textEdit(event: EngineEvent<'TEXT_EDIT'>) {
    if (!event.active) {
      if (this.#field?.isFocused) this.canvas.focus({ preventScroll: true })
      return
    }
    this.#field ??= this.#createTextField()
    this.#field.moveToCaretAndFocus(event, this.canvas)
  }

  // ---------------------------------------------------------------- canvas size and WebGL context

  #applySize(width: number, height: number, pixelWidth: number, pixelHeight: number, draw: boolean) {
    const { engine } = this
    if (engine.destroyed || width <= 0 || height <= 0) return
    const ratio = window.devicePixelRatio || 1
    const viewport: Parameters<Engine['setViewport']> = [
      width,
      height,
      ratio,
      Math.max(1, pixelWidth),
      Math.max(1, pixelHeight),
    ]
    if (viewport.join() === this.#viewport?.join()) return
    this.#viewport = viewport
    engine.setViewport(...viewport)
    if (draw) engine.frameNow()
  }

  /**
   * Frees the memory of a hidden page's canvas, of which browsers keep several copies. The next animation frame
   * restores the canvas, because frames only come while the page is visible.
   */
  #freeHiddenCanvas() {
    const { canvas, engine } = this
    let timer: ReturnType<typeof setTimeout> | undefined
    let frame = 0
    const rest = () => {
      canvas.width = canvas.height = 0
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(() => {
        if (!this.#viewport) return
        engine.setViewport(...this.#viewport)
        engine.frameNow()
      })
    }
    const look = () => {
      clearTimeout(timer)
      if (!isPageVisible()) timer = setTimeout(rest, HIDDEN_CANVAS_MS)
    }
    look()
    document.addEventListener('visibilitychange', look)
    this.#cleanups.push(() => {
      document.removeEventListener('visibilitychange', look)
      clearTimeout(timer)
      cancelAnimationFrame(frame)
    })
  }

  #watchSize() {
    const { canvas } = this
    this.#viewport = null
    const ratio = window.devicePixelRatio || 1
    const box = canvas.getBoundingClientRect()
    this.#applySize(
      box.width,
      box.height,
      Math.round(box.width * ratio),
      Math.round(box.height * ratio),
      false,
    )
    // This runs after the browser's layout and before it paints. The canvas therefore never looks stretched while a
    // panel is resized.
    const follow: ResizeObserverCallback = (entries) => {
      const entry = entries.at(-1)
      if (!entry) return
      const css = entry.contentBoxSize?.[0]
      const width = css?.inlineSize ?? entry.contentRect.width
      const height = css?.blockSize ?? entry.contentRect.height
      const device = entry.devicePixelContentBoxSize?.[0]
      const now = window.devicePixelRatio || 1
      const pixels = (exact: number | undefined, side: number) =>
        exact !== undefined && Math.abs(exact - side * now) <= 2 ? exact : Math.round(side * now)
      this.#applySize(
        width,
        height,
        pixels(device?.inlineSize, width),
        pixels(device?.blockSize, height),
        true,
      )
    }
    // Observe both sizes, because each can change without the other. If the canvas fills the window, the browser's zoom
    // changes only its size in CSS pixels, and moving the window to another screen only its size in device pixels.
    for (const box of ['content-box', 'device-pixel-content-box'] as const) {
      const observer = new ResizeObserver(follow)
      try {
        observer.observe(canvas, { box })
      } catch {
        // Some browsers can't observe the size in device pixels.
        continue
      }
      this.#cleanups.push(() => observer.disconnect())
    }
  }

  #watchContext() {
    const { canvas, engine } = this
    const handle = webglContextOf(canvas)
    const restorer = handle && new ContextRestorer(handle, (message) => engine.reportGfxError(message))
    const lost = (event: Event) => {
      event.preventDefault()
      event.stopImmediatePropagation()
      engine.contextLost()
      restorer?.onContextLost()
    }
    const restored = () => {
      restorer?.onContextRestored()
      engine.contextRestored()
    }
    canvas.addEventListener('webglcontextlost', lost)
    canvas.addEventListener('webglcontextrestored', restored)
    this.#cleanups.push(
      () => restorer?.dispose(),
      () => canvas.removeEventListener('webglcontextlost', lost),
      () => canvas.removeEventListener('webglcontextrestored', restored),
    )
  }
}
