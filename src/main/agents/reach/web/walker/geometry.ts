import type { CaptureBox } from '../../../../../shared/agents/capture/box.ts'

export const parsePixels = (text: string): number => Number.parseFloat(text) || 0

export const roundToHundredths = (value: number): number => Math.round(value * 100) / 100

export const toPageRect = (rect: DOMRect) => ({
  x: roundToHundredths(rect.x + scrollX),
  y: roundToHundredths(rect.y + scrollY),
  w: roundToHundredths(rect.width),
  h: roundToHundredths(rect.height),
})

/**
 * Whether a rectangle is above or to the left of the page, where users can't scroll to. Pages put texts for screen
 * readers there.
 */
export const isOutsidePage = (rect: DOMRect): boolean =>
  rect.right + scrollX <= 0 || rect.bottom + scrollY <= 0

export const isHidden = (style: CSSStyleDeclaration): boolean => style.visibility !== 'visible'

/** Creates a box that encloses the given ones, for an element that has no box itself. */
export function createBoxAround(tag: string, children: CaptureBox[]): CaptureBox {
  const [x, y] = [Math.min(...children.map((box) => box.x)), Math.min(...children.map((box) => box.y))]
  const w = Math.max(...children.map((box) => box.x + box.w)) - x
  const h = Math.max(...children.map((box) => box.y + box.h)) - y
  return { kind: 'box', tag, x, y, w, h, children }
}
