import { type PointerEvent, type RefObject, useState } from 'react'
import type { StripTab } from './Tab.tsx'

/** How far the pointer must move to start a drag, in px. Less than that is a click. */
const DRAG_THRESHOLD_PX = 4

interface TabBox {
  id: string
  left: number
  width: number
}
interface Drag {
  id: string
  /** How far the tab has been dragged, in px, limited to the tab bar. */
  by: number
  from: number
  to: number
  places: TabBox[]
}

/** Returns the index at which the dragged tab would be dropped. A neighbour moves aside once half of it is covered. */
export function tabDropIndex(tabBoxes: TabBox[], fromIndex: number, dragDistance: number): number {
  const own = tabBoxes[fromIndex]!
  const left = own.left + dragDistance
  const right = left + own.width
  let to = fromIndex
  while (to > 0 && left < tabBoxes[to - 1]!.left + tabBoxes[to - 1]!.width / 2) to--
  while (to === fromIndex || to > fromIndex) {
    const next = tabBoxes[to + 1]
    if (to < fromIndex || !next || right <= next.left + next.width / 2) break
    to++
  }
  return to
}

/**
 * Ignores the click event that browsers send at the end of a drag. It always arrives in the same task as the release of
 * the button, so a timeout of 0 ms removes the listener right after it.
 */
function ignoreNextClick() {
  const stop = (event: Event) => event.stopPropagation()
  addEventListener('click', stop, true)
  setTimeout(() => removeEventListener('click', stop, true))
}

export function useTabDrag(
  tabListRef: RefObject<HTMLElement | null>,
  tabs: StripTab[],
  onMove: (id: string, index: number) => void,
) {
  const [drag, setDrag] = useState<Drag | null>(null)

  function start(event: PointerEvent<HTMLElement>, id: string) {
    if (event.button !== 0 || !tabListRef.current) return
    const { pointerId, clientX: pressed, currentTarget: element } = event
    const places = [...tabListRef.current.querySelectorAll<HTMLElement>('[data-tab-id]')].map((one) => {
      const { left, width } = one.getBoundingClientRect()
      return { id: one.dataset.tabId!, left, width }
    })
    const from = places.findIndex((place) => place.id === id)
    const own = places[from]!
    // Pinned tabs always come first. A pinned tab can therefore only move among the pinned ones, and any other tab only
    // among the others.
    const pinned = tabs.filter((tab) => tab.pinned).length
    const [first, last] = tabs[from]?.pinned ? [0, pinned - 1] : [pinned, places.length - 1]
    const least = places[first]!.left - own.left
    const most = places[last]!.left + places[last]!.width - own.left - own.width
    let current: Drag | null = null

    const move = (moved: globalThis.PointerEvent) => {
      const raw = moved.clientX - pressed
      if (!current && Math.abs(raw) < DRAG_THRESHOLD_PX) return
      if (!current) element.setPointerCapture(pointerId)
      const by = Math.max(least, Math.min(most, raw))
      current = { id, by, from, to: tabDropIndex(places, from, by), places }
      setDrag(current)
    }
    const end = (ended: Event) => {
      for (const [type, run] of listeners) removeEventListener(type, run as EventListener, true)
      if (current && ended.type === 'pointerup') {
        ignoreNextClick()
        if (current.to !== from) onMove(id, current.to)
      }
      setDrag(null)
    }
    const escape = (key: Event) => {
      if ((key as KeyboardEvent).key === 'Escape') end(key)
    }
    const listeners = [
      ['pointermove', move],
      ['pointerup', end],
      ['pointercancel', end],
      ['keydown', escape],
    ] as const
    for (const [type, run] of listeners) addEventListener(type, run as EventListener, true)
  }

  const shifts = new Map<string, number>()
  if (drag) {
    const { places, from, to, by, id } = drag
    const { width } = places[from]!
    places.forEach((place, index) => {
      if (index > from && index <= to) shifts.set(place.id, -width)
      if (index < from && index >= to) shifts.set(place.id, width)
    })
    shifts.set(id, by)
  }
  return {
    id: drag?.id ?? null,
    shifts,
    start,
  }
}
