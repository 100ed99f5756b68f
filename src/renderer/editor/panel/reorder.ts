import { type PointerEvent, useRef, useState } from 'react'
import { dropIndex } from '../../design/index.ts'

interface Drag {
  from: number
  to: number
  /** From the list's top, in px. */
  line: number | null
}

/** Rows dragged by their grips. The list's rows bear `data-reorder-row`, in the order of their indices. */
export function useReorder(onMove: (from: number, to: number) => void) {
  const container = useRef<HTMLDivElement>(null)
  const [drag, setDrag] = useState<Drag | null>(null)
  const rows = () => [...(container.current?.querySelectorAll('[data-reorder-row]') ?? [])]
  return {
    container,
    dragging: drag?.from ?? null,
    line: drag?.line ?? null,
    grip: (index: number) => ({
      onPointerDown(event: PointerEvent<HTMLElement>) {
        if (event.button !== 0) return
        event.preventDefault()
        event.currentTarget.setPointerCapture(event.pointerId)
        setDrag({ from: index, to: index, line: null })
      },
      onPointerMove(event: PointerEvent<HTMLElement>) {
        if (!drag) return
        const rects = rows().map((row) => row.getBoundingClientRect())
        const to = dropIndex(rects, drag.from, event.clientY)
        if (to === drag.to) return
        const top = container.current?.getBoundingClientRect().top ?? 0
        const rect = rects[to]
        const edge = to > drag.from ? rect?.bottom : rect?.top
        setDrag({ ...drag, to, line: to === drag.from || edge === undefined ? null : edge - top })
      },
      onPointerUp() {
        if (drag && drag.to !== drag.from) onMove(drag.from, drag.to)
        setDrag(null)
      },
      onPointerCancel: () => setDrag(null),
    }),
  }
}

/** The list with one item taken out and put in at another place. */
export function moved<T>(list: readonly T[], from: number, to: number): T[] {
  const rest = list.toSpliced(from, 1)
  return rest.toSpliced(to, 0, list[from] as T)
}
