import { type PointerEvent, useState } from 'react'
import type { PropertyDef } from '../../components/instance-model.ts'
import { createEdgeScroll, type EdgeScroll } from '../../layers/edge-scroll.ts'

/** How far the pointer must move before a press becomes a drag, in px. */
const DRAG_THRESHOLD = 3
/** A row's height in px. */
const ROW_HEIGHT = 32

interface Drag {
  id: string
  /** The row next to which the dragged row would be dropped, and on which side. Null if it can't be dropped here. */
  over: { id: string; after: boolean } | null
}

/**
 * Lets the user reorder the properties of a component by dragging their rows. Variant properties and other properties
 * form two groups, and a property can only be moved within its own group. Each row needs a `data-definition` attribute
 * with the property's id.
 */
export function usePropertyDrag(
  defs: readonly PropertyDef[],
  onStart: () => void,
  /** Moves `def` before another property, or to the end of its group if `before` is null. */
  onMove: (def: PropertyDef, before: PropertyDef | null) => void,
) {
  const [drag, setDrag] = useState<Drag | null>(null)
  const press = (event: PointerEvent<HTMLElement>, def: PropertyDef) => {
    if (event.button !== 0 || (event.target as Element).closest('input, [data-row-actions]')) return
    const isVariant = ({ type }: PropertyDef) => type === 'VARIANT'
    const group = defs.filter((each) => isVariant(each) === isVariant(def))
    const list = event.currentTarget.parentElement
    const from = { x: event.clientX, y: event.clientY }
    let over: Drag['over'] = null
    let started = false
    let scroll: EdgeScroll | null = null
    const stop = new AbortController()
    const { signal } = stop

    const findDropTarget = (y: number) => {
      over = null
      for (const row of list?.querySelectorAll<HTMLElement>('[data-definition]') ?? []) {
        const { top, bottom } = row.getBoundingClientRect()
        const id = row.dataset.definition ?? ''
        if (y < top || y >= bottom || !group.some((each) => each.id === id)) continue
        over = { id, after: y > (top + bottom) / 2 }
      }
      setDrag({ id: def.id ?? '', over })
    }
    const move = ({ clientX, clientY }: globalThis.PointerEvent) => {
      if (!started) {
        if (Math.hypot(clientX - from.x, clientY - from.y) < DRAG_THRESHOLD) return
        started = true
        scroll = createEdgeScroll(event.target as Element, ROW_HEIGHT, findDropTarget)
        onStart()
      }
      scroll?.follow(clientY)
      findDropTarget(clientY)
    }
    const end = () => {
      stop.abort()
      scroll?.stop()
      setDrag(null)
      if (!started) return
      // ignore the click that the browser sends after a drag, which would open the row's settings
      addEventListener('click', cancelEvent, { capture: true, once: true })
      setTimeout(() => removeEventListener('click', cancelEvent, { capture: true }))
      if (!over) return
      const at = group.findIndex(({ id }) => id === over?.id) + (over.after ? 1 : 0)
      const before = group[at] ?? null
      // the row is already at this position
      if (before?.id === def.id || group[at - 1]?.id === def.id) return
      onMove(def, before)
    }
    addEventListener('pointermove', move, { signal })
    addEventListener('pointerup', end, { signal })
    addEventListener('pointercancel', end, { signal })
  }
  return { drag, press }
}

const cancelEvent = (event: Event) => {
  event.stopPropagation()
  event.preventDefault()
}
