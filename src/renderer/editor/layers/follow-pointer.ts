import type { PointerEvent as ReactPointerEvent } from 'react'

export interface Follower {
  move(event: PointerEvent): void
  release(event: PointerEvent): void
  /** The gesture ends without a release: the pointer was taken away, the window lost the focus, or Escape. */
  cancel(reason: 'escape' | 'lost'): void
  /** Whether Escape belongs to the gesture now; else it goes on to whoever wants it. */
  takesEscape?(): boolean
}

/** So many px a finger may stray and still have tapped. */
const TAP = 10

/** Chooses what is pressed in a list: at once, but for a finger, which may be about to scroll, when it lifts again. */
export function choosePressed(press: ReactPointerEvent, choose: () => void): void {
  if (press.pointerType !== 'touch') return choose()
  followPointer(press, {
    takesEscape: () => false,
    move: () => {},
    release: ({ clientX, clientY }) => {
      if (Math.hypot(clientX - press.clientX, clientY - press.clientY) <= TAP) choose()
    },
    cancel: () => {},
  })
}

/** Follows a press to its end, wherever on the page that is. Returns what ends it early. */
export function followPointer({ pointerId }: { pointerId: number }, follower: Follower): () => void {
  const end = new AbortController()
  const options = { capture: true, signal: end.signal }
  const own = (run: (event: PointerEvent) => void) => (event: PointerEvent) => {
    if (event.pointerId === pointerId) run(event)
  }
  const cancel = (reason: 'escape' | 'lost') => {
    if (end.signal.aborted) return
    end.abort()
    follower.cancel(reason)
  }
  window.addEventListener(
    'pointermove',
    own((event) => follower.move(event)),
    options,
  )
  window.addEventListener(
    'pointerup',
    own((event) => {
      end.abort()
      follower.release(event)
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
      if (event.key !== 'Escape' || follower.takesEscape?.() === false) return
      event.preventDefault()
      event.stopImmediatePropagation()
      cancel('escape')
    },
    options,
  )
  return () => cancel('lost')
}
