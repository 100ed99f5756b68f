import type { PointerEvent as ReactPointerEvent } from 'react'
import { capture, release } from '../../../../shared/design/interaction.ts'
import { isOwnPress } from '../../../design/index.ts'
import { HEADER, type PreviewBox } from './sizing.ts'

interface Drag {
  box: PreviewBox
  /** Hears of the moves: it stays when the header goes to another window. */
  surface: HTMLElement
  place: (box: PreviewBox) => void
  popOut: (box: PreviewBox) => Promise<Window | null>
}

/** So much of the header, in px, always stays where it can be grasped. */
const GRASP = 80

const keepHeaderOnScreen = (box: PreviewBox, view: { innerWidth: number; innerHeight: number }) => ({
  ...box,
  x: Math.min(Math.max(box.x, GRASP - box.w), view.innerWidth - GRASP),
  y: Math.min(Math.max(box.y, 0), view.innerHeight - HEADER),
})

/** Moves the preview by its header. Beyond the editor's edge it becomes a window, which goes on with the pointer. */
export function dragHeader(event: ReactPointerEvent<HTMLElement>, { box, surface, place, popOut }: Drag) {
  if (event.button !== 0 || isOwnPress(event.target as Element, event.currentTarget)) return
  event.preventDefault()
  const { clientX, clientY, pointerId } = event
  const grip = { x: clientX - box.x, y: clientY - box.y }
  let own: Window | null = null
  let asked = false
  const follow = ({ screenX, screenY }: PointerEvent, win: Window) =>
    win.moveTo(
      Math.round(screenX - grip.x),
      Math.round(screenY - grip.y - (win.outerHeight - win.innerHeight)),
    )
  let last: PointerEvent = event.nativeEvent
  const move = (to: PointerEvent) => {
    last = to
    if (own) return follow(to, own)
    const next = { ...box, x: to.clientX - grip.x, y: to.clientY - grip.y }
    const outside = to.clientX < 0 || to.clientY < 0 || to.clientX > innerWidth || to.clientY > innerHeight
    if (outside && !asked) {
      // once for a drag: where the system refuses it, the preview just stays
      asked = true
      void popOut(next).then((opened) => {
        own = opened
        if (opened) follow(last, opened)
      })
    }
    place(keepHeaderOnScreen(next, window))
  }
  capture(surface, pointerId)
  surface.addEventListener('pointermove', move)
  surface.addEventListener(
    'lostpointercapture',
    () => {
      surface.removeEventListener('pointermove', move)
      release(surface, pointerId)
      own?.focus()
    },
    { once: true },
  )
}
