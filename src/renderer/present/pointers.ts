import { type Engine, PointerType } from '../../../engine/index.ts'
import { modifiersOf } from '../editor/input/keys.ts'

/** A finger never rests quite still: a tap may move so far, in px. */
const TOUCH_SLOP = 10

const TYPES: Readonly<Record<string, PointerType>> = {
  pointerdown: PointerType.DOWN,
  pointerup: PointerType.UP,
  pointercancel: PointerType.CANCEL,
  pointerleave: PointerType.LEAVE,
}

/** Two fingers that rest so long bring a hidden interface back. */
const RESTORE_HOLD_MS = 800

export interface Hears {
  /** Something may have changed. */
  after(): void
  /** Before a press is handed on. */
  before(): void
  /** The page around the canvas scrolls, not the prototype itself. */
  pageScrolls: boolean
}

/** Hands a canvas's pointers and wheel to the prototype on it. */
export function forwardPointers(
  canvas: HTMLCanvasElement,
  engine: Engine,
  { after, before, pageScrolls }: Hears,
): () => void {
  let touch: { x: number; y: number; at: [x: number, y: number]; moved: boolean } | null = null
  let isDown = false
  const onPointer = (event: PointerEvent) => {
    if (!event.isPrimary || engine.destroyed) return
    let { type, offsetX: x, offsetY: y } = event
    // other buttons mean nothing here; one may still be held when the first is let go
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
        if (Math.hypot(event.clientX - touch.x, event.clientY - touch.y) < TOUCH_SLOP) return
        touch.moved = true
        // the browser is about to ask whose drag this is: the prototype has to know its way by then
        engine.presentPointer(PointerType.MOVE, ...touch.at, event.buttons, modifiersOf(event))
      }
    }
    if (type === 'pointerdown') {
      before()
      // the canvas may have moved under the press
      const place = canvas.getBoundingClientRect()
      ;[x, y] = [event.clientX - place.left, event.clientY - place.top]
      if (touch) touch.at = [x, y]
      canvas.setPointerCapture(event.pointerId)
      canvas.focus({ preventScroll: true })
    }
    engine.presentPointer(TYPES[type] ?? PointerType.MOVE, x, y, event.buttons, modifiersOf(event))
    if (isMove) canvas.style.cursor = engine.presentCursor()
    else after()
    // the press took the keyboard from the field that it was in
    if (type === 'pointerup' && engine.presentState({ peek: true })?.field)
      canvas.parentElement?.querySelector<HTMLElement>('.present-entry')?.focus({ preventScroll: true })
  }
  /** A list, a sheet or a slider on the screen moves in place of the page. */
  const onTouchMove = (event: TouchEvent) => {
    if (!event.cancelable || engine.destroyed) return
    if (engine.presentState({ peek: true })?.drags) event.preventDefault()
  }
  const onWheel = (event: WheelEvent) => {
    if (pageScrolls) return
    // the browser would zoom its page
    event.preventDefault()
    if (engine.destroyed || event.ctrlKey) return
    const { offsetX, offsetY, deltaX, deltaY, deltaMode } = event
    if (engine.presentWheel(offsetX, offsetY, deltaX, deltaY, deltaMode, modifiersOf(event))) after()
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

export function onTwoFingerHold(element: HTMLElement, run: () => void): () => void {
  let timer = 0
  let from: { x: number; y: number } | null = null
  const end = () => clearTimeout(timer)
  const follow = ({ type, touches }: TouchEvent) => {
    const [first] = touches
    if (type === 'touchmove' && first && from) {
      // fingers never rest quite still
      if (Math.hypot(first.clientX - from.x, first.clientY - from.y) < TOUCH_SLOP) return
    }
    end()
    if (type !== 'touchstart' || touches.length !== 2 || !first) return
    from = { x: first.clientX, y: first.clientY }
    timer = window.setTimeout(run, RESTORE_HOLD_MS)
  }
  const types = ['touchstart', 'touchmove', 'touchend', 'touchcancel'] as const
  for (const type of types) element.addEventListener(type, follow, { passive: true })
  return () => {
    end()
    for (const type of types) element.removeEventListener(type, follow)
  }
}
