import type { Matrix } from '../../../shared/geometry/matrix.ts'

interface View {
  left: number
  top: number
  right: number
  bottom: number
}

/**
 * Keeps the caption of a box over the canvas readable while the box is partly out of view.
 * - The caption, which is the first child of `boxElement`, moves to the right if the box begins left of the view, and
 *   up if the box ends below the view. It never leaves the box.
 * - `boxWidthPx` and `boxHeightPx` are the size of the box on the screen. `camera` is the screen position of the page's
 *   origin.
 * - If the box is rotated or `view` is null, the caption stays at its normal position.
 */
export function keepCaptionInView(
  boxElement: HTMLElement,
  boxTransform: Matrix,
  boxWidthPx: number,
  boxHeightPx: number,
  zoom: number,
  camera: { x: number; y: number },
  view: View | null,
): void {
  const caption = boxElement.firstElementChild as HTMLElement | null
  if (!caption) return
  const upright =
    boxTransform.m01 === 0 && boxTransform.m10 === 0 && boxTransform.m00 > 0 && boxTransform.m11 > 0
  let [right, up] = [0, 0]
  if (view && upright) {
    const [x, y] = [boxTransform.m02 * zoom + camera.x, boxTransform.m12 * zoom + camera.y]
    const margin = caption.offsetLeft
    right = Math.min(Math.max(0, boxWidthPx - caption.offsetWidth - 2 * margin), Math.max(0, view.left - x))
    up = Math.min(Math.max(0, caption.offsetTop - margin), Math.max(0, y + boxHeightPx - view.bottom))
  }
  caption.style.transform = right || up ? `translate(${right}px, ${-up}px)` : ''
}
