import type { PointerEvent as ReactPointerEvent } from 'react'

export interface PointerHandlers {
  move(event: PointerEvent): void
  release(event: PointerEvent): void
  /**
   * Called if the gesture ends without a release: the pointer was lost, the window lost the focus, or the user pressed
   * Escape.
   */
  cancel(reason: 'escape' | 'lost'): void
  /**
   * Whether Escape cancels the gesture at the moment. If this returns false, other parts of the page receive the key.
   */
  takesEscape?(): boolean
}

/** The distance in px that a finger may move during a tap. */
const TAP_DISTANCE = 10

/**
 * Selects an item of a list when the user presses it. On a touch screen, the item is only selected when the finger is
 * lifted, because the user may want to scroll.
 */
export function selectOnPressOrTap(press: ReactPointerEvent, select: () => void): void {
  if (press.pointerType !== 'touch') return select()
  trackPointer(press, {
    takesEscape: () => false,
    move: () => {},
    release: ({ clientX, clientY }) => {
      if (Math.hypot(clientX - press.clientX, clientY - press.clientY) <= TAP_DISTANCE) select()
    },
    cancel: () => {},
  })
}

/**
 * Tracks a pressed pointer across the whole page until it is released or the gesture is cancelled. Returns a function
 * that cancels it.
 */
export function trackPointer({ pointerId }: { pointerId: number }, handlers: PointerHandlers): () => void {
  const end = new AbortController()
  const options = { capture: true, signal: end.signal }
  const own = (run: (event: PointerEvent) => void) => (event: PointerEvent) => {
    if (event.pointerId === pointerId) run(event)
  }
  const cancel = (reason: 'escape' | 'lost') => {
    if (end.signal.aborted) return
    end.abort()
    handlers.cancel(reason)
  }
  window.addEventListener(
    'pointermove',
    own((event) => handlers.move(event)),
    options,
  )
  window.addEventListener(
    'pointerup',
    own((event) => {
      end.abort()
      handlers.release(event)
    }),
    options,
  )
  window.addEventListener(
    'pointercancel',
    own(() => cancel('lost')),
    options,
  )
  window.addEventListener('blur', (event) => event.target === window && cancel('lost'), options)
  window.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape' || handlers.takesEscape?.() === false) return
      event.preventDefault()
      event.stopImmediatePropagation()
      cancel('escape')
    },
    options,
  )
  return () => cancel('lost')
}
