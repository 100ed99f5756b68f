import type { PointerEvent as ReactPointerEvent } from 'react'
import type { EditorController } from '../../controller/controller.ts'
import { EdgeScroll } from '../../layers/edge-scroll.ts'
import { trackPointer } from '../../layers/track-pointer.ts'
import { DRAG_THRESHOLD } from './layer-gestures.ts'

export interface PageDrop {
  page: string
  /** Id of the page next to which the marker for the new position is shown. */
  row: string
  position: 'before' | 'after'
}

interface PageDragContext {
  ed: EditorController
  /** The scrolling element that contains the rows. */
  view: HTMLElement
  pitch: number
  show(drop: PageDrop | null): void
  /** Called after a drag. The click that follows must then be ignored. */
  onDragged(): void
}

/** Lets the user drag a page to another position in the list. Returns a function that cancels the drag. */
export function startPageDrag(
  pressEvent: ReactPointerEvent,
  pageId: string,
  context: PageDragContext,
): () => void {
  const { ed, view, show } = context
  let index: number | null = null
  let y = pressEvent.clientY
  const place = () => {
    const rows = [...view.querySelectorAll<HTMLElement>('[data-ds="PageRow"]')]
    const others = rows.filter((row) => row.dataset.id !== pageId)
    index = others.filter((row) => {
      const box = row.getBoundingClientRect()
      return (box.top + box.bottom) / 2 < y
    }).length
    const [next, last] = [others[index]?.dataset.id, others.at(-1)?.dataset.id]
    if (next) show({ page: pageId, row: next, position: 'before' })
    else show(last ? { page: pageId, row: last, position: 'after' } : null)
  }
  const scroll = new EdgeScroll(view, context.pitch, place)
  const finish = () => {
    scroll.stop()
    show(null)
    if (index !== null) context.onDragged()
  }
  return trackPointer(pressEvent, {
    takesEscape: () => index !== null,
    move(event) {
      y = event.clientY
      const travel = Math.hypot(event.clientX - pressEvent.clientX, y - pressEvent.clientY)
      if (index === null && travel <= DRAG_THRESHOLD) return
      scroll.follow(y)
      place()
    },
    release() {
      finish()
      const from = ed.engine.pages().findIndex(({ guid }) => guid === pageId)
      if (index !== null && from >= 0 && from !== index) ed.engine.moveNodes([pageId], '0:0', index)
    },
    cancel: finish,
  })
}
