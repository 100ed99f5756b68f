import type { PointerEvent as ReactPointerEvent } from 'react'
import { capturePointer } from '../../../shared/design/interaction.ts'
import { clampToWindow, windowSizeOf } from './position.ts'

/** Matches the controls in a header. Pressing one of them never starts a drag. */
const HEADER_CONTROLS = 'button, a, input, textarea, select, [role="tab"], [role="button"], [data-no-drag]'

/** Whether the user pressed one of a header's controls, and not the header itself. */
export function isPressOnHeaderControl(target: Element, header: Element): boolean {
  const own = target.closest(HEADER_CONTROLS)
  return own !== null && header.contains(own)
}

/**
 * Starts dragging a floating panel by its header, and calls `onMove` with each new position of its top left corner.
 * Returns false if the press doesn't start a drag.
 */
export function startHeaderDrag(
  event: ReactPointerEvent<HTMLElement>,
  panel: HTMLElement | null,
  onMove: (x: number, y: number) => void,
  onFirstMove?: () => void,
): boolean {
  const header = event.currentTarget
  const target = event.target as Element
  if (!panel || event.button !== 0 || !header.contains(target)) return false
  if (isPressOnHeaderControl(target, header)) return false

  const win = header.ownerDocument.defaultView ?? window
  const start = panel.getBoundingClientRect()
  const press = { x: event.clientX, y: event.clientY }
  let moved = false
  capturePointer(header, event.pointerId)
  const stop = new AbortController()
  const { signal } = stop
  win.addEventListener(
    'pointermove',
    (move) => {
      if (!moved) onFirstMove?.()
      moved = true
      const wanted = { x: start.left + move.clientX - press.x, y: start.top + move.clientY - press.y }
      const corner = clampToWindow(wanted.x, wanted.y, start, windowSizeOf(win))
      onMove(corner.x, corner.y)
    },
    { signal },
  )
  win.addEventListener('pointerup', () => stop.abort(), { signal })
  win.addEventListener('pointercancel', () => stop.abort(), { signal })
  event.preventDefault()
  return true
}
