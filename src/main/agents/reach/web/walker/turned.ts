import type { CaptureBox } from '../../../../../shared/agents/capture/box.ts'
import { around, place, px, rounded } from './measures.ts'
import { reading } from './reading.ts'

/** By how many degrees an element is turned, and all that its style does to its shape; null when it stands upright. */
export function turnOf({ transform, rotate }: CSSStyleDeclaration): { by: number; whole: DOMMatrix } | null {
  const [, own = '0'] = /^(-?[\d.]+)deg$/.exec(rotate) ?? []
  if (transform === 'none' && own === '0') return null
  const whole = new DOMMatrix().rotate(Number(own)).multiply(new DOMMatrix(transform))
  const by = rounded((Math.atan2(whole.b, whole.a) * 180) / Math.PI)
  // mirrored and leaning boxes are known by the room that they take
  const isPlain = whole.is2D && whole.a * whole.d - whole.b * whole.c > 0
  return isPlain && Math.abs(by) >= 0.1 ? { by, whole } : null
}

/** The sides of a turned box can't be measured: it stands upright meanwhile, and so does all in it. */
export function uprightBoxes(
  element: Element,
  style: CSSStyleDeclaration,
  { by, whole }: { by: number; whole: DOMMatrix },
  read: () => CaptureBox[],
): CaptureBox[] {
  reading.turned++
  const { style: own } = element as HTMLElement
  const before = own.cssText
  const set = (name: string, value: string) => own.setProperty(name, value, 'important')
  set('transition', 'none')
  set('rotate', 'none')
  set('transform', 'none')
  const { x, y } = place(element.getBoundingClientRect())
  const [across = 0, down = 0] = style.transformOrigin.split(' ').map(px)
  const upright = `${new DOMMatrix().rotate(-by).multiply(whole)}`
  set('transform', upright)
  const found = read()
  own.cssText = before
  set('transition', 'none')
  // for its pictures, which are taken of it upright
  set('--mirelo-upright', upright)
  element.setAttribute('data-mirelo-turned', '')
  const turn = { by, x: rounded(x + across), y: rounded(y + down) }
  if (!found.some((box) => box.turn)) return found.map((box) => ({ ...box, turn }))
  // what stands out of a box without a size is turned with that first, and then by itself: it needs one around it
  return [{ ...around(element.localName, found), turn }]
}
