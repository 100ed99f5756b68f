import type { PointerEvent as ReactPointerEvent } from 'react'
import { capturePointer, releasePointer } from '../../../../shared/design/interaction.ts'
import { isPressOnHeaderControl } from '../../../design/index.ts'
import { HEADER_HEIGHT, type PreviewBox } from './sizing.ts'

interface HeaderDrag {
  box: PreviewBox
  /**
   * The element that receives the pointer events during the drag. It must stay in the document when the header moves to
   * another window.
   */
  surface: HTMLElement
  place: (box: PreviewBox) => void
  popOut: (box: PreviewBox) => Promise<Window | null>
}

/**
 * Width in px of the part of the header that always stays on the screen, so that the user can drag the preview back.
 */
const MIN_VISIBLE_HEADER_PX = 80

const keepHeaderOnScreen = (box: PreviewBox, view: { innerWidth: number; innerHeight: number }) => ({
  ...box,
  x: Math.min(Math.max(box.x, MIN_VISIBLE_HEADER_PX - box.w), view.innerWidth - MIN_VISIBLE_HEADER_PX),
  y: Math.min(Math.max(box.y, 0), view.innerHeight - HEADER_HEIGHT),
})

/**
 * Moves the preview while the user drags its header. If the pointer leaves the editor, the preview continues in a
 * separate window, which follows the pointer.
 */
export function startPreviewHeaderDrag(
  event: ReactPointerEvent<HTMLElement>,
  { box, surface, place, popOut }: HeaderDrag,
) {
  if (event.button !== 0 || isPressOnHeaderControl(event.target as Element, event.currentTarget)) return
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
      // try this only once per drag: if the browser blocks the window, the preview stays in the editor
      asked = true
      void popOut(next).then((opened) => {
        own = opened
        if (opened) follow(last, opened)
      })
    }
    place(keepHeaderOnScreen(next, window))
  }
  capturePointer(surface, pointerId)
  surface.addEventListener('pointermove', move)
  surface.addEventListener(
    'lostpointercapture',
    () => {
      surface.removeEventListener('pointermove', move)
      releasePointer(surface, pointerId)
      own?.focus()
    },
    { once: true },
  )
}
