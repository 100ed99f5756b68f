import { type RefObject, useLayoutEffect } from 'react'
import type { EditorController } from '../../../controller/controller.ts'

/** Position and size of an HTML element over the canvas. */
export interface ElementPlacement {
  /** Position on the page, in page units. */
  x: number
  y: number
  /** Additional distance from that position, in px on the screen. */
  dx?: number
  dy?: number
  /** If set, the element is placed above the point, at this distance in px. */
  above?: number
  /** Whether the element's centre is placed on the point. */
  center?: boolean
  /** Width in page units. If undefined, the element's width isn't changed. */
  w?: number
  /** Additional width in px on the screen. */
  grow?: number
  /** Height in page units. If undefined, the element's height isn't changed. */
  h?: number
}

/**
 * Returns an attribute with the element's position, which `useCanvasElementPositioning` reads. Elements can then follow
 * the view without being rendered again.
 */
export const boxAttribute = (place: ElementPlacement) => ({ 'data-box': JSON.stringify(place) })

type Camera = EditorController['store']['camera']

interface Placed {
  text: string
  box: ElementPlacement
  /** The camera for which the element was positioned last. */
  view: Camera
}
const placedBoxes = new WeakMap<HTMLElement, Placed>()

/**
 * Returns the box of an element that has to be positioned again. Null if neither its box nor the camera has changed,
 * which is the case for most elements.
 */
function takePlacementIfOutdated(element: HTMLElement, camera: Camera): ElementPlacement | null {
  const text = element.dataset.box
  if (!text) return null
  const known = placedBoxes.get(element)
  if (known?.text !== text) {
    const place = JSON.parse(text) as ElementPlacement
    placedBoxes.set(element, { text, box: place, view: camera })
    return place
  }
  const { x, y, zoom } = known.view
  if (x === camera.x && y === camera.y && zoom === camera.zoom) return null
  known.view = camera
  return known.box
}

function positionElements({ store }: EditorController, layer: HTMLElement) {
  const view = store.camera
  const { x: left, y: top, zoom } = view
  for (const element of layer.querySelectorAll<HTMLElement>('[data-box]')) {
    const place = takePlacementIfOutdated(element, view)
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

/**
 * Positions all elements in `layerRef` that have the attribute from `boxAttribute`. Repeats this whenever the camera
 * moves or `deps` change.
 */
export function useCanvasElementPositioning(
  ed: EditorController,
  layerRef: RefObject<HTMLElement | null>,
  deps: readonly unknown[],
): void {
  useLayoutEffect(() => {
    const place = () => layerRef.current && positionElements(ed, layerRef.current)
    place()
    return ed.store.subscribe('camera', place)
  }, [ed, ...deps])
}
