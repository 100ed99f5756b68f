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

const read = new WeakMap<HTMLElement, { text: string; box: CanvasBox }>()

function boxOf(element: HTMLElement): CanvasBox | null {
  const text = element.dataset.box
  if (!text) return null
  const known = read.get(element)
  if (known?.text === text) return known.box
  const place = JSON.parse(text) as CanvasBox
  read.set(element, { text, box: place })
  return place
}

function placeAll({ store }: EditorController, layer: HTMLElement) {
  const { x: left, y: top, zoom } = store.camera
  for (const element of layer.querySelectorAll<HTMLElement>('[data-box]')) {
    const place = boxOf(element)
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
