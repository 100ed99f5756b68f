import type { PointerEvent as ReactPointerEvent } from 'react'

/** Distance in px that the pointer must move for a press to count as a drag. */
const DRAG_THRESHOLD_PX = 3

interface DragHandlers {
  /** Called for each movement of the pointer. `dx` and `dy` are the distances in px from where it was pressed. */
  move(event: PointerEvent, dx: number, dy: number): void
  /** Called when the user releases the button after a drag. It isn't called after a click. */
  end?(event: PointerEvent, dx: number, dy: number): void
  /** Called instead of `end` if the user presses Escape. Without this function, Escape doesn't end the drag. */
  cancel?(): void
  /** How far the pointer must move to start a drag, in px. With 0, pressing the button already starts it. */
  threshold?: number
}

/** Follows a drag until the user releases the button, even if the pointer leaves the element. */
export function trackDrag(
  pressEvent: ReactPointerEvent,
  { move, end, cancel, threshold = DRAG_THRESHOLD_PX }: DragHandlers,
): void {
  const { clientX, clientY, pointerId } = pressEvent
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
