import type { PointerEvent as ReactPointerEvent } from 'react'

/** How far the pointer goes before a press is a drag, in px. */
const DRAG_PX = 3

interface Drag {
  /** `dx` and `dy` from the press. */
  move(event: PointerEvent, dx: number, dy: number): void
  /** Only after a `move`. */
  end?(event: PointerEvent, dx: number, dy: number): void
  threshold?: number
}

/** Follows a press of the main button until it is released, wherever the pointer goes. */
export function drag(press: ReactPointerEvent, { move, end, threshold = DRAG_PX }: Drag): void {
  const { clientX, clientY, pointerId } = press
  let moving = threshold === 0
  const follow = (event: PointerEvent) => {
    if (event.pointerId !== pointerId) return
    const [dx, dy] = [event.clientX - clientX, event.clientY - clientY]
    moving ||= Math.hypot(dx, dy) >= threshold
    if (moving) move(event, dx, dy)
  }
  const stop = (event: PointerEvent) => {
    if (event.pointerId !== pointerId) return
    window.removeEventListener('pointermove', follow)
    window.removeEventListener('pointerup', stop)
    window.removeEventListener('pointercancel', stop)
    if (moving) end?.(event, event.clientX - clientX, event.clientY - clientY)
  }
  window.addEventListener('pointermove', follow)
  window.addEventListener('pointerup', stop)
  window.addEventListener('pointercancel', stop)
}
