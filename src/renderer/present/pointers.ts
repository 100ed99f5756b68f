import { type Engine, PointerType } from '../../../engine/index.ts'
import { modifierFlagsOf } from '../editor/input/keys.ts'

/** How far a finger may move during a tap, in px. Fingers are never completely still. */
const MAX_TAP_MOVE_PX = 10

const TYPES: Readonly<Record<string, PointerType>> = {
  pointerdown: PointerType.DOWN,
  pointerup: PointerType.UP,
  pointercancel: PointerType.CANCEL,
  pointerleave: PointerType.LEAVE,
}

/** How long two fingers must stay on the screen to show the player's hidden controls again, in ms. */
const RESTORE_HOLD_MS = 800

export interface PointerCallbacks {
  /** Called after an event that may have changed the prototype. */
  after(): void
  /** Called before a press is passed to the prototype. */
  before(): void
  /** Whether the prototype scrolls with the page instead of inside its canvas. */
  pageScrolls: boolean
}

/** Passes pointer and wheel events on a canvas to the prototype. Returns a function that stops this. */
export function forwardPointers(
  canvas: HTMLCanvasElement,
  engine: Engine,
  { after, before, pageScrolls }: PointerCallbacks,
): () => void {
  let touch: { x: number; y: number; at: [x: number, y: number]; moved: boolean } | null = null
  let isDown = false
  const onPointer = (event: PointerEvent) => {
    if (!event.isPrimary || engine.destroyed) return
    let { type, offsetX: x, offsetY: y } = event
    // Only the main button counts. If another button is still pressed when it is released, the browser sends
    // `pointermove` instead of `pointerup`.
    if (type === 'pointerdown') {
      if (event.button !== 0) return
      isDown = true
    } else if (isDown && !(event.buttons & 1)) {
      isDown = false
      if (type === 'pointermove') type = 'pointerup'
    } else if (type === 'pointerup') return
    const isMove = type === 'pointermove'
    if (event.pointerType === 'touch') {
      if (type === 'pointerdown') touch = { x: event.clientX, y: event.clientY, at: [x, y], moved: false }
      else if (!isMove) touch = null
      else if (touch && !touch.moved) {
        if (Math.hypot(event.clientX - touch.x, event.clientY - touch.y) < MAX_TAP_MOVE_PX) return
        touch.moved = true
        // The browser is about to decide whether the finger scrolls the page. Start the drag in the prototype now,
        // because `onTouchMove` only prevents scrolling if the prototype is already dragging something.
        engine.presentPointer(PointerType.MOVE, ...touch.at, event.buttons, modifierFlagsOf(event))
      }
    }
    if (type === 'pointerdown') {
      before()
      // `before` may have moved the canvas, so the position is computed again
      const place = canvas.getBoundingClientRect()
      ;[x, y] = [event.clientX - place.left, event.clientY - place.top]
      if (touch) touch.at = [x, y]
      canvas.setPointerCapture(event.pointerId)
      canvas.focus({ preventScroll: true })
    }
    engine.presentPointer(TYPES[type] ?? PointerType.MOVE, x, y, event.buttons, modifierFlagsOf(event))
    if (isMove) canvas.style.cursor = engine.presentCursor()
    else after()
    // pressing has moved the focus from the prototype's text field to the canvas: move it back
    if (type === 'pointerup' && engine.presentState({ peek: true })?.field)
      canvas.parentElement?.querySelector<HTMLElement>('.present-entry')?.focus({ preventScroll: true })
  }
  /** Keeps the page from scrolling while the finger moves something in the prototype, such as a list or a slider. */
  const onTouchMove = (event: TouchEvent) => {
    if (!event.cancelable || engine.destroyed) return
    if (engine.presentState({ peek: true })?.drags) event.preventDefault()
  }
  const onWheel = (event: WheelEvent) => {
    if (pageScrolls) return
    // keep the browser from scrolling or zooming the page
    event.preventDefault()
    if (engine.destroyed || event.ctrlKey) return
    const { offsetX, offsetY, deltaX, deltaY, deltaMode } = event
    if (engine.presentWheel(offsetX, offsetY, deltaX, deltaY, deltaMode, modifierFlagsOf(event))) after()
  }
  const types = ['pointerdown', 'pointermove', 'pointerup', 'pointercancel', 'pointerleave'] as const
  for (const type of types) canvas.addEventListener(type, onPointer)
  canvas.addEventListener('wheel', onWheel, { passive: false })
  if (pageScrolls) canvas.addEventListener('touchmove', onTouchMove, { passive: false })
  return () => {
    for (const type of types) canvas.removeEventListener(type, onPointer)
    canvas.removeEventListener('wheel', onWheel)
    canvas.removeEventListener('touchmove', onTouchMove)
  }
}

export function onTwoFingerHold(element: HTMLElement, callback: () => void): () => void {
  let timer = 0
  let from: { x: number; y: number } | null = null
  const end = () => clearTimeout(timer)
  const follow = ({ type, touches }: TouchEvent) => {
    const [first] = touches
    if (type === 'touchmove' && first && from) {
      // ignore small movements, because fingers are never completely still
      if (Math.hypot(first.clientX - from.x, first.clientY - from.y) < MAX_TAP_MOVE_PX) return
    }
    end()
    if (type !== 'touchstart' || touches.length !== 2 || !first) return
    from = { x: first.clientX, y: first.clientY }
    timer = window.setTimeout(callback, RESTORE_HOLD_MS)
  }
  const types = ['touchstart', 'touchmove', 'touchend', 'touchcancel'] as const
  for (const type of types) element.addEventListener(type, follow, { passive: true })
  return () => {
    end()
    for (const type of types) element.removeEventListener(type, follow)
  }
}
