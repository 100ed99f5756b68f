import type { PointerEvent as ReactPointerEvent } from 'react'
import { isToggleModifier } from '../../shared/design/interaction.ts'
import type { FileBrowserModel } from './browser.ts'
import { type ItemGrid, itemIndicesInBox } from './grid.ts'
import { sortInListOrder } from './selection.ts'

/** If the pointer moves less than this while the button is pressed, it counts as a click. In px. */
const MIN_DRAG_PX = 3
/**
 * The list scrolls while the pointer is this close to its top or bottom edge, in px. Waiting until the pointer is
 * beyond the edge wouldn't work in a full-screen window, where the edge is the end of the screen.
 */
const SCROLL_EDGE_PX = 28
/** Maximum distance that the list scrolls in one animation frame, in px. */
const MAX_SCROLL_STEP_PX = 24

/**
 * Draws a selection box while the user drags, and selects the items it touches. Near the list's edges, the list
 * scrolls. `onEnd` receives false if it was only a click.
 */
export function startMarqueeSelection(
  browser: FileBrowserModel,
  event: ReactPointerEvent<HTMLElement>,
  scrollViewport: HTMLElement,
  grid: ItemGrid,
  onEnd: (drawn: boolean) => void,
): void {
  const frame = event.currentTarget
  const edges = scrollViewport.getBoundingClientRect()
  const before = event.shiftKey || isToggleModifier(event) ? browser.state.selection.ids : []
  const inContent = (x: number, y: number) => ({
    x: Math.min(edges.width, Math.max(0, x - edges.left)),
    y: y - edges.top + scrollViewport.scrollTop,
  })
  const start = inContent(event.clientX, event.clientY)
  let at = { x: event.clientX, y: event.clientY }
  let box: HTMLElement | null = null
  let tick = 0

  const draw = () => {
    const end = inContent(at.x, Math.min(edges.bottom, Math.max(edges.top, at.y)))
    const caught = {
      left: Math.min(start.x, end.x),
      top: Math.min(start.y, end.y),
      right: Math.max(start.x, end.x),
      bottom: Math.max(start.y, end.y),
    }
    const { ids } = browser.shown
    const touched = itemIndicesInBox(grid, ids.length, caught).flatMap((index) => ids[index] ?? [])
    const selected = before.length > 0 ? sortInListOrder(ids, [...before, ...touched]) : touched
    const now = browser.state.selection.ids
    if (selected.length !== now.length || selected.some((id, index) => id !== now[index]))
      browser.set({ selection: { ids: selected, anchor: selected[0] ?? null } })
    if (!box) return
    const offset = frame.getBoundingClientRect()
    const top = Math.max(0, caught.top - scrollViewport.scrollTop)
    const bottom = Math.min(edges.height, caught.bottom - scrollViewport.scrollTop)
    Object.assign(box.style, {
      left: `${edges.left - offset.left + caught.left}px`,
      top: `${edges.top - offset.top + top}px`,
      width: `${caught.right - caught.left}px`,
      height: `${Math.max(0, bottom - top)}px`,
    })
  }
  const scroll = () => {
    const beyond =
      Math.min(0, at.y - edges.top - SCROLL_EDGE_PX) + Math.max(0, at.y - edges.bottom + SCROLL_EDGE_PX)
    if (beyond !== 0) {
      scrollViewport.scrollTop +=
        Math.sign(beyond) * Math.min(MAX_SCROLL_STEP_PX, Math.ceil(Math.abs(beyond) / 3))
      draw()
    }
    tick = requestAnimationFrame(scroll)
  }
  const stop = new AbortController()
  const { signal } = stop
  const move = (to: PointerEvent) => {
    const travelled = Math.hypot(to.clientX - event.clientX, to.clientY - event.clientY)
    if (!box && travelled < MIN_DRAG_PX) return
    at = { x: to.clientX, y: to.clientY }
    if (!box) {
      box = Object.assign(document.createElement('div'), { className: 'ds-marquee' })
      frame.append(box)
      frame.setPointerCapture(event.pointerId)
      tick = requestAnimationFrame(scroll)
    }
    draw()
  }
  const end = () => {
    stop.abort()
    cancelAnimationFrame(tick)
    box?.remove()
    onEnd(box !== null)
  }
  frame.addEventListener('pointermove', move, { signal })
  frame.addEventListener('pointerup', end, { signal })
  frame.addEventListener('pointercancel', end, { signal })
  scrollViewport.addEventListener('scroll', () => box && draw(), { signal })
}
