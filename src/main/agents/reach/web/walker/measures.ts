import type { CaptureBox } from '../../../../../shared/agents/capture/box.ts'

export const px = (text: string): number => Number.parseFloat(text) || 0

export const rounded = (value: number): number => Math.round(value * 100) / 100

export const place = (rect: DOMRect) => ({
  x: rounded(rect.x + scrollX),
  y: rounded(rect.y + scrollY),
  w: rounded(rect.width),
  h: rounded(rect.height),
})

/** Nobody can scroll to what lies above or left of the page: there are hints for those who hear it. */
export const isOff = (rect: DOMRect): boolean => rect.right + scrollX <= 0 || rect.bottom + scrollY <= 0

export const isHidden = (style: CSSStyleDeclaration): boolean => style.visibility !== 'visible'

/** One box around others, which have none themselves. */
export function around(tag: string, children: CaptureBox[]): CaptureBox {
  const [x, y] = [Math.min(...children.map((box) => box.x)), Math.min(...children.map((box) => box.y))]
  const w = Math.max(...children.map((box) => box.x + box.w)) - x
  const h = Math.max(...children.map((box) => box.y + box.h)) - y
  return { kind: 'box', tag, x, y, w, h, children }
}
