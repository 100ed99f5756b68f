import { rgbToHex } from '../design/color.ts'
import type { Matrix } from '../geometry/matrix.ts'
import type { Color, Effect } from '../schema/index.ts'

/** How a layer throws its shadows. */
export interface ShadowCast {
  /** Whole, however thin its fill is. */
  whole: boolean
  /** Plain shapes alone spread theirs. */
  spreads: boolean
  /** Its fill hides what lies under it: cutting the shadow out there would only leave a light seam. */
  covered: boolean
}

const n = (value: number) => String(Math.round(value * 1000) / 1000 || 0)

/** Blur radii of designs are twice the deviation of the bell curve. */
export const sigma = (radius: number | undefined): number => Math.max(0, radius ?? 0) / 2

export interface SvgTint {
  value: string
  /** The same beyond sRGB, for programs that know such colours */
  wide?: string
}

/** The parts of an SVG filter for shadows and even blurs; `m` takes the layer's space to the file's. */
export function filterParts(
  effects: readonly Effect[],
  { whole, spreads, covered }: ShadowCast,
  m: Matrix,
  tint: (color: Color) => SvgTint = (color) => ({ value: rgbToHex(color) }),
): string[] {
  const scale = Math.sqrt(Math.abs(m.m00 * m.m11 - m.m01 * m.m10))
  const thin = whole && !covered && effects.some(({ type }) => type !== 'FOREGROUND_BLUR')
  // some programs never give "SourceAlpha" a colour again: shadows made of it are black there
  const shape = thin ? 'shape' : 'SourceGraphic'
  const hard =
    '<feColorMatrix in="SourceGraphic" type="matrix" values="0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 127 0" result="shape"/>'
  const parts: string[] = thin ? [hard] : []
  const below: string[] = []
  const above: string[] = []
  let source = 'SourceGraphic'
  effects.forEach((e, i) => {
    const deviation = n(sigma(e.radius) * scale)
    if (e.type === 'FOREGROUND_BLUR') {
      parts.push(`<feGaussianBlur in="${source}" stdDeviation="${deviation}" result="blur${i}"/>`)
      source = `blur${i}`
      return
    }
    const inner = e.type === 'INNER_SHADOW'
    const color = e.color ?? { r: 0, g: 0, b: 0, a: 0.25 }
    const x = e.offset?.x ?? 0
    const y = e.offset?.y ?? 0
    const dx = n(m.m00 * x + m.m01 * y)
    const dy = n(m.m10 * x + m.m11 * y)
    const spread = spreads ? (e.spread ?? 0) * scale * (inner ? -1 : 1) : 0
    const size = `radius="${n(Math.abs(spread))}"`
    // nothing may reach out of the filter's region on the way, where it would be cut off
    const steps = [
      ...(spread < 0 ? [`feMorphology operator="erode" ${size}`] : []),
      `feOffset dx="${dx}" dy="${dy}"`,
      ...(spread > 0 ? [`feMorphology operator="dilate" ${size}`] : []),
    ]
    steps[0] += ` in="${shape}"`
    steps[steps.length - 1] += ` result="cast${i}"`
    const { value, wide } = tint(color)
    const style = wide ? ` style="flood-color:${wide}"` : ''
    parts.push(
      ...steps.map((step) => `<${step}/>`),
      // a matrix could colour it, but browsers take its numbers for the display's own, which may have more colours
      `<feFlood flood-color="${value}" flood-opacity="${n(color.a)}"${style}/>`,
      `<feComposite in2="cast${i}" operator="${inner ? 'out' : 'in'}"/>`,
      `<feGaussianBlur stdDeviation="${deviation}" result="soft${i}"/>`,
    )
    if (inner || !(e.showShadowBehindNode || covered)) {
      const operator = inner ? 'in' : 'out'
      parts.push(`<feComposite in="soft${i}" in2="${shape}" operator="${operator}" result="shadow${i}"/>`)
    } else parts.push(`<feOffset in="soft${i}" result="shadow${i}"/>`)
    ;(inner ? above : below).push(`shadow${i}`)
  })
  const nodes = [...below, source, ...above].map((name) => `<feMergeNode in="${name}"/>`)
  return [...parts, '<feMerge>', ...nodes, '</feMerge>']
}
