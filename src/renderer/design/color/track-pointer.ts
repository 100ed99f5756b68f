import type { PointerEvent as ReactPointerEvent } from 'react'
import { capturePointer, releasePointer } from '../../../shared/design/interaction.ts'

const clamp01 = (value: number) => Math.min(1, Math.max(0, value))

/**
 * Called when the pointer moves. `fx` and `fy` are its position in the area, from 0 to 1. `dy` is its distance from the
 * area's vertical centre, in pixels.
 */
type Move = (fx: number, fy: number, dy: number, event: PointerEvent) => void

/**
 * Follows the pointer from a press in an area until its release. Escape cancels the drag. Positions within
 * `horizontalInset` pixels of the left or right edge count as the edge itself. Returns a function that cancels the
 * drag.
 */
export function trackPointerInArea(
  event: ReactPointerEvent<HTMLElement>,
  area: Element,
  onMove: Move,
  onEnd: (cancelled: boolean) => void,
  horizontalInset = 0,
): () => void {
  const pressed = event.currentTarget
  const { pointerId } = event
  const box = area.getBoundingClientRect()
  const width = box.width - 2 * horizontalInset
  const follow = (at: PointerEvent) =>
    onMove(
      width > 0 ? clamp01((at.clientX - box.left - horizontalInset) / width) : 1,
      box.height > 0 ? clamp01((at.clientY - box.top) / box.height) : 1,
      at.clientY - (box.top + box.bottom) / 2,
      at,
    )
  const stop = new AbortController()
  const { signal } = stop
  const end = (cancelled: boolean) => {
    if (signal.aborted) return
    stop.abort()
    releasePointer(pressed, pointerId)
    onEnd(cancelled)
  }
  capturePointer(pressed, pointerId)
  pressed.addEventListener('pointermove', follow, { signal })
  pressed.addEventListener('pointerup', () => end(false), { signal })
  pressed.addEventListener('pointercancel', () => end(true), { signal })
  const win = pressed.ownerDocument.defaultView
  // if the pressed control was removed during the drag, it doesn't receive the release. Cancel the drag then
  win?.addEventListener('pointerup', () => !pressed.isConnected && end(true), { signal, capture: true })
  win?.addEventListener(
    'keydown',
    (key) => {
      if (!pressed.isConnected) return end(true)
      if (key.key !== 'Escape') return
      key.preventDefault()
      key.stopImmediatePropagation()
      end(true)
    },
    { signal, capture: true },
  )
  follow(event.nativeEvent)
  return () => end(true)
}
