import type { CaptureBox } from '../../../../../shared/agents/capture/box.ts'
import { capture } from './capture-state.ts'
import { createBoxAround, parsePixels, roundToHundredths, toPageRect } from './geometry.ts'

/** Returns an element's rotation in degrees and its whole transformation. Null if it isn't rotated. */
export function rotationOf({
  transform,
  rotate,
}: CSSStyleDeclaration): { by: number; whole: DOMMatrix } | null {
  const [, own = '0'] = /^(-?[\d.]+)deg$/.exec(rotate) ?? []
  if (transform === 'none' && own === '0') return null
  const whole = new DOMMatrix().rotate(Number(own)).multiply(new DOMMatrix(transform))
  const by = roundToHundredths((Math.atan2(whole.b, whole.a) * 180) / Math.PI)
  // mirrored elements and those rotated in space are captured as upright boxes of the same size
  const isPlain = whole.is2D && whole.a * whole.d - whole.b * whole.c > 0
  return isPlain && Math.abs(by) >= 0.1 ? { by, whole } : null
}

/**
 * Captures a rotated element. The rotation is removed during the capture, because scripts can't measure the sides of a
 * rotated box.
 */
export function captureRotated(
  element: Element,
  style: CSSStyleDeclaration,
  { by: angleDegrees, whole }: { by: number; whole: DOMMatrix },
  captureUnrotated: () => CaptureBox[],
): CaptureBox[] {
  capture.turned++
  const { style: own } = element as HTMLElement
  const before = own.cssText
  const set = (name: string, value: string) => own.setProperty(name, value, 'important')
  set('transition', 'none')
  set('rotate', 'none')
  set('transform', 'none')
  const { x, y } = toPageRect(element.getBoundingClientRect())
  const [across = 0, down = 0] = style.transformOrigin.split(' ').map(parsePixels)
  const upright = `${new DOMMatrix().rotate(-angleDegrees).multiply(whole)}`
  set('transform', upright)
  const found = captureUnrotated()
  own.cssText = before
  set('transition', 'none')
  // images of the element are also captured without the rotation
  set('--mirelo-upright', upright)
  element.setAttribute('data-mirelo-turned', '')
  const turn = { by: angleDegrees, x: roundToHundredths(x + across), y: roundToHundredths(y + down) }
  if (!found.some((box) => box.turn)) return found.map((box) => ({ ...box, turn }))
  // a box can have only one rotation: if one of the captured boxes is already rotated, put a box around all of them
  return [{ ...createBoxAround(element.localName, found), turn }]
}
