import type { CaptureBox } from '../../../../../shared/agents/capture/box.ts'
import { isPainted, look } from './looks.ts'
import { place } from './measures.ts'

/** Whether the browser shows an element above the whole page, as it does with modal dialogs and popovers. */
export const isOnTop = (element: Element): boolean =>
  [':modal', ':popover-open'].some((one) => CSS.supports(`selector(${one})`) && element.matches(one))

export function shadeBehind(dialog: Element): CaptureBox[] {
  const style = getComputedStyle(dialog, '::backdrop')
  const rect = new DOMRect(0, 0, innerWidth, innerHeight)
  const looks = look(style, rect)
  if (isPainted(style)) looks.bgi = undefined
  return looks.c?.bg || looks.bgi ? [{ kind: 'box', tag: '::backdrop', ...place(rect), ...looks }] : []
}
