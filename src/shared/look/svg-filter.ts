import { rgbToHex } from '../design/color.ts'
import type { Matrix } from '../geometry/matrix.ts'
import type { Color, Effect } from '../schema/index.ts'

/** The properties of a layer that determine how its shadows look. */
export interface ShadowShape {
  /**
   * Whether the shadow has the shape of the layer's whole outline, even if the fill is semi-transparent. Otherwise it
   * has the shape of the visible parts.
   */
  whole: boolean
  /** Whether the shadow can have a spread. Only those of rectangles and ellipses can. */
  spreads: boolean
  /**
   * Whether the layer's fill hides the shadow behind it. The shadow then isn't cut out there, because that would leave
   * a light line at the edge.
   */
  covered: boolean
}

const formatNumber = (value: number) => String(Math.round(value * 1000) / 1000 || 0)

/** Converts a blur radius to the standard deviation that SVG filters use. */
export const blurStandardDeviation = (radius: number | undefined): number => Math.max(0, radius ?? 0) / 2

export interface SvgTint {
  value: string
  /** A CSS colour outside sRGB, for programs that support it. */
  wide?: string
}

/**
 * Returns the elements of an SVG filter for shadows and uniform blurs. `transform` is the transform from the layer's
 * coordinates to the file's.
 */
export function createSvgFilterElements(
  effects: readonly Effect[],
  { whole, spreads, covered }: ShadowShape,
  transform: Matrix,
  toSvgColor: (color: Color) => SvgTint = (color) => ({ value: rgbToHex(color) }),
): string[] {
  const scale = Math.sqrt(Math.abs(transform.m00 * transform.m11 - transform.m01 * transform.m10))
  const thin = whole && !covered && effects.some(({ type }) => type !== 'FOREGROUND_BLUR')
  // Shadows aren't made from "SourceAlpha", because some programs can't give it another colour and would draw black
  // shadows.
  const shape = thin ? 'shape' : 'SourceGraphic'
  const hard =
    '<feColorMatrix in="SourceGraphic" type="matrix" values="0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 127 0" result="shape"/>'
  const parts: string[] = thin ? [hard] : []
  const below: string[] = []
  const above: string[] = []
  let source = 'SourceGraphic'
  effects.forEach((e, i) => {
    const deviation = formatNumber(blurStandardDeviation(e.radius) * scale)
    if (e.type === 'FOREGROUND_BLUR') {
      parts.push(`<feGaussianBlur in="${source}" stdDeviation="${deviation}" result="blur${i}"/>`)
      source = `blur${i}`
      return
    }
    const inner = e.type === 'INNER_SHADOW'
    const color = e.color ?? { r: 0, g: 0, b: 0, a: 0.25 }
    const x = e.offset?.x ?? 0
    const y = e.offset?.y ?? 0
    const dx = formatNumber(transform.m00 * x + transform.m01 * y)
    const dy = formatNumber(transform.m10 * x + transform.m11 * y)
    const spread = spreads ? (e.spread ?? 0) * scale * (inner ? -1 : 1) : 0
    const size = `radius="${formatNumber(Math.abs(spread))}"`
    // this order keeps intermediate results within the filter's region; anything outside would be cut off
    const steps = [
      ...(spread < 0 ? [`feMorphology operator="erode" ${size}`] : []),
      `feOffset dx="${dx}" dy="${dy}"`,
      ...(spread > 0 ? [`feMorphology operator="dilate" ${size}`] : []),
    ]
    steps[0] += ` in="${shape}"`
    steps[steps.length - 1] += ` result="cast${i}"`
    const { value, wide } = toSvgColor(color)
    const style = wide ? ` style="flood-color:${wide}"` : ''
    parts.push(
      ...steps.map((step) => `<${step}/>`),
      // `feColorMatrix` could set the colour, too, but browsers interpret its numbers in the display's colour space
      `<feFlood flood-color="${value}" flood-opacity="${formatNumber(color.a)}"${style}/>`,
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
