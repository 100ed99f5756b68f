import { type PointerEvent, useRef, useState } from 'react'
import { dropIndexAt } from '../../design/index.ts'
import { createEdgeScroll, type EdgeScroll } from '../layers/edge-scroll.ts'

/** The height of a row in px. */
const ROW_HEIGHT = 32

interface Drag {
  from: number
  to: number
  /** The position of the line that shows where the row will be dropped. In px from the top of the list. */
  line: number | null
}

/**
 * Lets users reorder rows by dragging their grips. The rows need the attribute `data-reorder-row`, and are in the order
 * of their indices. If a colleague changes the list during the drag, the dragged row may get another index. If the row
 * is removed, the drag ends.
 */
export function useReorder(onMove: (from: number, to: number) => void) {
  const container = useRef<HTMLDivElement>(null)
  const [drag, setDrag] = useState<Drag | null>(null)
  const scroll = useRef<EdgeScroll | null>(null)
  const look = (y: number) =>
    setDrag((now) => {
      if (!now || !container.current) return now
      const rows = [...container.current.querySelectorAll('[data-reorder-row]')]
      const rects = rows.map((row) => row.getBoundingClientRect())
      const to = dropIndexAt(rects, now.from, y)
      if (to === now.to) return now
      const { top } = container.current.getBoundingClientRect()
      const edge = to > now.from ? rects[to]?.bottom : rects[to]?.top
      return { ...now, to, line: to === now.from || edge === undefined ? null : edge - top }
    })
  const end = () => {
    scroll.current?.stop()
    setDrag(null)
  }
  return {
    container,
    dragging: drag?.from ?? null,
    line: drag?.line ?? null,
    grip: (index: number) => ({
      onPointerDown(event: PointerEvent<HTMLElement>) {
        if (event.button !== 0) return
        event.preventDefault()
        event.currentTarget.setPointerCapture(event.pointerId)
        scroll.current = createEdgeScroll(event.currentTarget, ROW_HEIGHT, look)
        setDrag({ from: index, to: index, line: null })
        addEventListener('pointerup', end, { once: true })
      },
      onPointerMove({ clientY }: PointerEvent<HTMLElement>) {
        if (!drag) return
        if (drag.from !== index) setDrag({ ...drag, from: index })
        scroll.current?.follow(clientY)
        look(clientY)
      },
      onPointerUp() {
        if (drag && drag.to !== index) onMove(index, drag.to)
        end()
      },
      onPointerCancel: end,
    }),
  }
}

/** Returns a copy of the list in which one item has moved to another index. */
export function moveItem<T>(list: readonly T[], from: number, to: number): T[] {
  const rest = list.toSpliced(from, 1)
  return rest.toSpliced(to, 0, list[from] as T)
}
