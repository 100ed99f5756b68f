import { type EdgeScroll, edgeScrollAround } from '../../layers/edge-scroll.ts'

/** How far in px a press travels before it is a drag. */
const THRESHOLD = 4
/** A row's height, which a list scrolls by at most in each frame while the drag rests at its edge. */
const PITCH = 32

interface DragSteps {
  move: (x: number, y: number, under: Element | null) => void
  /** Let go, or given up. */
  end: (dropped: boolean) => void
}

interface Press {
  clientX: number
  clientY: number
  target: EventTarget
}

/** Follows a press; one that is let go before it travelled stays a click. */
export function followDrag(press: Press, { move, end }: DragSteps): void {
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
    // the release is no click on what lies under it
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
        if (Math.hypot(x - press.clientX, y - press.clientY) < THRESHOLD) return
        dragging = true
        scroll = edgeScrollAround(press.target as Element, PITCH, show)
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
