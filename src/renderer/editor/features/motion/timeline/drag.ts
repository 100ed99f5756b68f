import type { PointerEvent as ReactPointerEvent } from 'react'

/** How far the pointer goes before a press is a drag, in px. */
const DRAG_PX = 3

interface Drag {
  /** `dx` and `dy` from the press. */
  move(event: PointerEvent, dx: number, dy: number): void
  /** Only after a `move`. */
  end?(event: PointerEvent, dx: number, dy: number): void
  /** Escape calls the drag off, where this is given: in place of `end`. */
  cancel?(): void
  threshold?: number
}

/** Follows a press of the main button until it is released, wherever the pointer goes. */
export function drag(press: ReactPointerEvent, { move, end, cancel, threshold = DRAG_PX }: Drag): void {
  const { clientX, clientY, pointerId } = press
  const over = new AbortController()
  let moving = threshold === 0
  const follow = (event: PointerEvent) => {
    if (event.pointerId !== pointerId) return
    const [dx, dy] = [event.clientX - clientX, event.clientY - clientY]
    moving ||= Math.hypot(dx, dy) >= threshold
    if (moving) move(event, dx, dy)
  }
  const stop = (event: PointerEvent) => {
    if (event.pointerId !== pointerId) return
    over.abort()
    if (moving) end?.(event, event.clientX - clientX, event.clientY - clientY)
  }
  const onKey = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || !cancel) return
    event.preventDefault()
    event.stopImmediatePropagation()
    over.abort()
    if (moving) cancel()
  }
  window.addEventListener('pointermove', follow, over)
  window.addEventListener('pointerup', stop, over)
  window.addEventListener('pointercancel', stop, over)
  window.addEventListener('keydown', onKey, { capture: true, signal: over.signal })
}
