import { type RefObject, useLayoutEffect } from 'react'
import type { EditorController } from '../../../controller/controller.ts'

/** Where an element stands over the canvas. */
export interface CanvasBox {
  /** On the page. */
  x: number
  y: number
  /** In px of the screen. */
  dx?: number
  dy?: number
  /** Its lower edge stands so many px above the point. */
  above?: number
  /** Its middle stands on the point. */
  center?: boolean
  /** On the page; without them the element keeps its own size. */
  w?: number
  /** More px of width. */
  grow?: number
  h?: number
}

/** The attribute that carries it: a pan moves the elements without drawing any again. */
export const box = (place: CanvasBox) => ({ 'data-box': JSON.stringify(place) })

type Camera = EditorController['store']['camera']

interface Placed {
  text: string
  box: CanvasBox
  /** The view for which the element was placed last. */
  view: Camera
}
const placed = new WeakMap<HTMLElement, Placed>()

/** Null where an element stands as it should: of hundreds mostly one has moved. */
function boxToPlace(element: HTMLElement, view: Camera): CanvasBox | null {
  const text = element.dataset.box
  if (!text) return null
  const known = placed.get(element)
  if (known?.text !== text) {
    const place = JSON.parse(text) as CanvasBox
    placed.set(element, { text, box: place, view })
    return place
  }
  const { x, y, zoom } = known.view
  if (x === view.x && y === view.y && zoom === view.zoom) return null
  known.view = view
  return known.box
}

function placeAll({ store }: EditorController, layer: HTMLElement) {
  const view = store.camera
  const { x: left, y: top, zoom } = view
  for (const element of layer.querySelectorAll<HTMLElement>('[data-box]')) {
    const place = boxToPlace(element, view)
    if (!place) continue
    const { x, y, dx = 0, dy = 0, above, center, w, grow = 0, h } = place
    const { style } = element
    if (w !== undefined) style.width = `${w * zoom + grow}px`
    if (h !== undefined) style.height = `${h * zoom}px`
    const [sx, sy] = [x * zoom + left + dx, y * zoom + top + dy]
    style.transform =
      above !== undefined
        ? `translate(${sx}px, ${sy - above}px) translateY(-100%)`
        : `translate(${sx}px, ${sy}px)${center ? ' translate(-50%, -50%)' : ''}`
  }
}

/** Keeps the boxes in a layer over the canvas where they belong, while the view moves and when `deps` change. */
export function useCanvasBoxes(
  ed: EditorController,
  layer: RefObject<HTMLElement | null>,
  deps: readonly unknown[],
): void {
  useLayoutEffect(() => {
    const place = () => layer.current && placeAll(ed, layer.current)
    place()
    return ed.store.subscribe('camera', place)
  }, [ed, ...deps])
}
