import type { Matrix } from '../../../shared/geometry/matrix.ts'

interface View {
  left: number
  top: number
  right: number
  bottom: number
}

/**
 * Moves the caption of something that lies over the canvas, its first child, to where it can be read: right when the
 * box begins left of the view, up when it ends below it, and never out of the box's width. `width` and `height` are the
 * box's on the screen, `camera` is where the page's origin stands; without a view, or on a turned box, it stays.
 */
export function keepCaptionInView(
  element: HTMLElement,
  at: Matrix,
  width: number,
  height: number,
  zoom: number,
  camera: { x: number; y: number },
  view: View | null,
): void {
  const caption = element.firstElementChild as HTMLElement | null
  if (!caption) return
  const upright = at.m01 === 0 && at.m10 === 0 && at.m00 > 0 && at.m11 > 0
  let [right, up] = [0, 0]
  if (view && upright) {
    const [x, y] = [at.m02 * zoom + camera.x, at.m12 * zoom + camera.y]
    const margin = caption.offsetLeft
    right = Math.min(Math.max(0, width - caption.offsetWidth - 2 * margin), Math.max(0, view.left - x))
    up = Math.min(Math.max(0, caption.offsetTop - margin), Math.max(0, y + height - view.bottom))
  }
  caption.style.transform = right || up ? `translate(${right}px, ${-up}px)` : ''
}
