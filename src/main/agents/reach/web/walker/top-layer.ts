import type { CaptureBox } from '../../../../../shared/agents/capture/box.ts'
import { captureAppearance, needsRasterizedBackground } from './appearance.ts'
import { toPageRect } from './geometry.ts'

/** Whether the browser shows an element above the whole page, as it does with modal dialogs and popovers. */
export const isInTopLayer = (element: Element): boolean =>
  [':modal', ':popover-open'].some((one) => CSS.supports(`selector(${one})`) && element.matches(one))

export function captureBackdrop(dialog: Element): CaptureBox[] {
  const style = getComputedStyle(dialog, '::backdrop')
  const rect = new DOMRect(0, 0, innerWidth, innerHeight)
  const looks = captureAppearance(style, rect)
  if (needsRasterizedBackground(style)) looks.bgi = undefined
  return looks.c?.bg || looks.bgi ? [{ kind: 'box', tag: '::backdrop', ...toPageRect(rect), ...looks }] : []
}
