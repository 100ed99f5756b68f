import { createEdgeScroll, type EdgeScroll } from '../../layers/edge-scroll.ts'

/** The distance that the pointer must move before a press becomes a drag. In px. */
const DRAG_THRESHOLD = 4
/**
 * The height of a row in px. While the user drags near the edge of a list, the list scrolls by up to half a row per
 * frame.
 */
const ROW_HEIGHT = 32

interface DragHandlers {
  move: (x: number, y: number, under: Element | null) => void
  /** Called when the drag ends. `dropped` is false if the user cancelled it. */
  end: (dropped: boolean) => void
}

interface Press {
  clientX: number
  clientY: number
  target: EventTarget
}

/**
 * Tracks the pointer after a press. Once the pointer has moved far enough, the handlers are called and the press counts
 * as a drag. Until then, it is just a click.
 */
export function trackDrag(press: Press, { move, end }: DragHandlers): void {
  let dragging = false
  let scroll: EdgeScroll | null = null
  let at = { x: press.clientX, y: press.clientY }
  const show = () => move(at.x, at.y, document.elementFromPoint(at.x, at.y))
  const stop = new AbortController()
  const { signal } = stop
  const finish = (dropped: boolean) => {
    stop.abort()
    if (!dragging) return
    scroll?.stop()
    end(dropped)
    // Releasing the pointer after a drag must not click the element below it.
    const swallow = new AbortController()
    addEventListener('click', (click) => click.stopPropagation(), { capture: true, signal: swallow.signal })
    setTimeout(() => swallow.abort())
  }
  addEventListener(
    'pointermove',
    ({ clientX: x, clientY: y, buttons }) => {
      if (buttons === 0) return finish(false)
      at = { x, y }
      if (!dragging) {
        if (Math.hypot(x - press.clientX, y - press.clientY) < DRAG_THRESHOLD) return
        dragging = true
        scroll = createEdgeScroll(press.target as Element, ROW_HEIGHT, show)
      }
      scroll?.follow(y)
      show()
    },
    { signal },
  )
  addEventListener('pointerup', () => finish(true), { signal })
  addEventListener('pointercancel', () => finish(false), { signal })
  addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape' || !dragging) return
      event.stopPropagation()
      finish(false)
    },
    { capture: true, signal },
  )
}
