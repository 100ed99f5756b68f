/** How far in px a press travels before it is a drag. */
const THRESHOLD = 4

interface DragSteps {
  move: (x: number, y: number, under: Element | null) => void
  /** Let go, or given up. */
  end: (dropped: boolean) => void
}

/** Follows a press; one that is let go before it travelled stays a click. */
export function followDrag(press: { clientX: number; clientY: number }, { move, end }: DragSteps): void {
  let dragging = false
  const stop = new AbortController()
  const { signal } = stop
  const finish = (dropped: boolean) => {
    stop.abort()
    if (!dragging) return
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
      dragging ||= Math.hypot(x - press.clientX, y - press.clientY) >= THRESHOLD
      if (dragging) move(x, y, document.elementFromPoint(x, y))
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
