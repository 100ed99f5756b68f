import { expect, test } from 'vitest'
import { backgroundCss } from './css-paints.ts'

const stops = [
  { color: { r: 0, g: 0, b: 0, a: 1 }, position: 0 },
  { color: { r: 1, g: 1, b: 1, a: 1 }, position: 1 },
]

/** Returns how far along a linear gradient a point is, computed from the CSS as a browser does. */
function shareAt(css: string, x: number, y: number, w: number, h: number): number {
  const [angle, from, to] = css.match(/-?[\d.]+(?=deg|%)/g)!.map(Number)
  const [sin, cos] = [Math.sin((angle * Math.PI) / 180), Math.cos((angle * Math.PI) / 180)]
  const length = Math.abs(w * sin) + Math.abs(h * cos)
  const place = ((x - w / 2) * sin - (y - h / 2) * cos) / length + 0.5
  return (place * 100 - from) / (to - from)
}

// If a layer isn't square, the direction of its gradient in CSS differs from the line between the gradient's handles.
test.each([
  ['level', 1, 0, 0],
  ['upwards', 0, -1, 1],
  ['from corner to corner', 0.5, 0.5, 0],
  ['short and askew', 1.7, -0.9, 0.3],
  ['back', -0.8, 0.4, 0.6],
])('a gradient %s is where it was drawn', (_, m00, m01, m02) => {
  const [w, h] = [300, 80]
  const paint = {
    type: 'GRADIENT_LINEAR',
    stops,
    transform: { m00, m01, m02, m10: -m01, m11: m00, m12: 0 },
  } as const
  const css = backgroundCss({ ...paint, stops: [...stops] }, { variables: {} }, 0, { x: w, y: h }, false)!
  for (const [x, y] of [
    [0, 0],
    [300, 0],
    [120, 70],
  ])
    expect(shareAt(css, x, y, w, h)).toBeCloseTo((m00 * x) / w + (m01 * y) / h + m02, 2)
})
