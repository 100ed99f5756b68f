import { type PointerEvent, useRef, useState } from 'react'
import { dropIndex } from '../../design/index.ts'
import { type EdgeScroll, edgeScrollAround } from '../layers/edge-scroll.ts'

/** A row's height in px. */
const PITCH = 32

interface Drag {
  from: number
  to: number
  /** From the list's top, in px. */
  line: number | null
}

/**
 * Rows dragged by their grips. The list's rows bear `data-reorder-row`, in the order of their indices. When others change
 * the list meanwhile, the row in hand has another index, or is gone and takes the drag with it.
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
      const to = dropIndex(rects, now.from, y)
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
        scroll.current = edgeScrollAround(event.currentTarget, PITCH, look)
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

/** The list with one item taken out and put in at another place. */
export function moved<T>(list: readonly T[], from: number, to: number): T[] {
  const rest = list.toSpliced(from, 1)
  return rest.toSpliced(to, 0, list[from] as T)
}
