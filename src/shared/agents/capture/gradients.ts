import { parseCssColor } from '../../design/parse-color.ts'
import { colorToHex } from '../../design/tool-colors.ts'

export interface LinearGradient {
  type: 'GRADIENT_LINEAR'
  stops: { color: string; position: number }[]
  transform: { m00: number; m01: number; m02: number; m10: number; m11: number; m12: number }
}
interface Size {
  w: number
  h: number
}
interface Area extends Size {
  x: number
  y: number
}

const SIDES: Readonly<Record<string, number>> = {
  'to top': 0,
  'to right': 90,
  'to bottom': 180,
  'to left': 270,
}

/**
 * Converts the linear gradients of a computed CSS `background-image` to fills. Their order is reversed, because a
 * layer's first fill is at the bottom.
 */
export function parseCssLinearGradients(backgroundImage: string | undefined, size: Size): LinearGradient[] {
  const layers = splitAtTopLevelCommas(backgroundImage ?? '')
  return layers.toReversed().flatMap((layer) => {
    const [, inside] = /^linear-gradient\((.*)\)$/s.exec(layer) ?? []
    return inside === undefined ? [] : (parseLinearGradient(splitAtTopLevelCommas(inside), size) ?? [])
  })
}

/**
 * Converts a background's gradients for a layer that shows only a part of the background. An example is a text whose
 * characters are filled with the background.
 */
export function cropCssLinearGradients(part: Area, backgroundImage: string, whole: Area): LinearGradient[] {
  const [right, down] = [(part.x - whole.x) / whole.w, (part.y - whole.y) / whole.h]
  const [width, height] = [part.w / whole.w, part.h / whole.h]
  return parseCssLinearGradients(backgroundImage, whole).map(
    ({ transform: { m00, m01, m02, m10, m11, m12 }, ...gradient }) => ({
      ...gradient,
      transform: {
        m00: m00 * width,
        m01: m01 * height,
        m02: m00 * right + m01 * down + m02,
        m10: m10 * width,
        m11: m11 * height,
        m12: m10 * right + m11 * down + m12,
      },
    }),
  )
}

/** Splits a CSS value at its commas, except for those inside parentheses. */
function splitAtTopLevelCommas(text: string): string[] {
  const parts: string[] = []
  let [depth, from] = [0, 0]
  for (let at = 0; at <= text.length; at++) {
    const sign = text[at]
    if (sign === '(') depth++
    if (sign === ')') depth--
    if (at < text.length && (sign !== ',' || depth > 0)) continue
    parts.push(text.slice(from, at).trim())
    from = at + 1
  }
  return parts.filter(Boolean)
}

function parseLinearGradient(args: string[], size: Size): LinearGradient | null {
  const [first = '', ...rest] = args
  const turn = /^(-?[\d.]+)deg$/.exec(first)
  const corner = /^to (top|bottom) (left|right)$/.exec(first)
  const isDirection = turn !== null || corner !== null || Object.hasOwn(SIDES, first)
  if (!isDirection && /^(?:to |-?[\d.])/.test(first)) return null
  const texts = isDirection ? rest : args
  const stops = texts.map((text, at) => {
    const [, before = text, percent] = /^(.*?)\s+(-?[\d.]+)%$/s.exec(text) ?? []
    const color = parseCssColor(before)
    const position = percent === undefined ? at / Math.max(1, texts.length - 1) : Number(percent) / 100
    return color && { color: colorToHex(color), position }
  })
  if (stops.length < 2 || stops.includes(null)) return null
  const transform = corner
    ? gradientTransformToCorner(corner[1] === 'bottom', corner[2] === 'right')
    : gradientTransformByAngle(turn ? Number(turn[1]) : (SIDES[first] ?? 180), size)
  return { type: 'GRADIENT_LINEAR', stops: stops as LinearGradient['stops'], transform }
}

/**
 * Returns the transform from the layer's unit square to the gradient's, in which the colours run from left to right.
 */
function gradientTransformByAngle(degrees: number, { w, h }: Size): LinearGradient['transform'] {
  const angle = (degrees * Math.PI) / 180
  const [sin, cos] = [Math.sin(angle), Math.cos(angle)]
  // as in CSS, choose the length so that two opposite corners get exactly the first and the last colour
  const length = Math.abs(w * sin) + Math.abs(h * cos) || 1
  return centredTransform((w * sin) / length, (-h * cos) / length, (w * cos) / length, (h * sin) / length)
}

/**
 * Returns the transform of a gradient "to" a corner. As in CSS, the line between the two other corners gets the middle
 * colour, whatever the box's proportions.
 */
const gradientTransformToCorner = (isBottom: boolean, isRight: boolean): LinearGradient['transform'] => {
  const [x, y] = [isRight ? 0.5 : -0.5, isBottom ? 0.5 : -0.5]
  return centredTransform(x, y, -y, x)
}

function centredTransform(m00: number, m01: number, m10: number, m11: number): LinearGradient['transform'] {
  const round = (value: number) => Math.round(value * 1e6) / 1e6 || 0
  return {
    m00: round(m00),
    m01: round(m01),
    m02: round(0.5 - (m00 + m01) / 2),
    m10: round(m10),
    m11: round(m11),
    m12: round(0.5 - (m10 + m11) / 2),
  }
}
