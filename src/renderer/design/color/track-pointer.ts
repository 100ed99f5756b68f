import type { PointerEvent as ReactPointerEvent } from 'react'
import { capture, release } from '../../../shared/design/interaction.ts'

const clamp01 = (value: number) => Math.min(1, Math.max(0, value))

/** `fx` and `fy` are the pointer's place in the area from 0 to 1, `dy` its distance in px from the middle. */
type Move = (fx: number, fy: number, dy: number, event: PointerEvent) => void

/**
 * Follows a press over an area until it is released or given up by Escape. `inset` px at both ends count as
 * the ends themselves. Returns what gives the drag up.
 */
export function trackPointer(
  event: ReactPointerEvent<HTMLElement>,
  area: Element,
  onMove: Move,
  onEnd: (cancelled: boolean) => void,
  inset = 0,
): () => void {
  const pressed = event.currentTarget
  const { pointerId } = event
  const box = area.getBoundingClientRect()
  const width = box.width - 2 * inset
  const follow = (at: PointerEvent) =>
    onMove(
      width > 0 ? clamp01((at.clientX - box.left - inset) / width) : 1,
      box.height > 0 ? clamp01((at.clientY - box.top) / box.height) : 1,
      at.clientY - (box.top + box.bottom) / 2,
      at,
    )
  const stop = new AbortController()
  const { signal } = stop
  const end = (cancelled: boolean) => {
    if (signal.aborted) return
    stop.abort()
    release(pressed, pointerId)
    onEnd(cancelled)
  }
  capture(pressed, pointerId)
  pressed.addEventListener('pointermove', follow, { signal })
  pressed.addEventListener('pointerup', () => end(false), { signal })
  pressed.addEventListener('pointercancel', () => end(true), { signal })
  const win = pressed.ownerDocument.defaultView
  // a control that went away meanwhile hears no more of its press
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
