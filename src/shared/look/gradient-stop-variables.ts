import type { EngineNodeChange } from '../schema/index.ts'

type GradientPaint = NonNullable<EngineNodeChange['fillPaints']>[number]
type Stop = NonNullable<GradientPaint['stops']>[number]

const COLOR_TOLERANCE = 1e-6
const isSameColor = (a: Stop['color'], b: Stop['color']) =>
  (['r', 'g', 'b', 'a'] as const).every((channel) => Math.abs(a[channel] - b[channel]) < COLOR_TOLERANCE)

/**
 * Returns the variables that a gradient's new stops are bound to, taken from the old stops. Stops are recognised by
 * their colour, so they keep their variables when they are moved or reversed, or when stops are added. Returns
 * undefined if no stop is bound.
 */
export function transferStopVariables(
  { stops = [], stopsVar = [] }: GradientPaint,
  newStops: readonly Stop[],
): GradientPaint['stopsVar'] {
  const left = new Set(stopsVar.keys())
  const take = (isIt: (was: Stop) => boolean) => {
    for (const i of left) {
      if (!stops[i] || !isIt(stops[i])) continue
      left.delete(i)
      return stopsVar[i]
    }
    return undefined
  }
  // match unmoved stops first, or a new stop of the same colour could take their variable
  const still = newStops.map((now) =>
    take(
      (was) => isSameColor(was.color, now.color) && Math.abs(was.position - now.position) < COLOR_TOLERANCE,
    ),
  )
  const bound = newStops.map((now, i) => {
    const was = still[i] ?? take(({ color }) => isSameColor(color, now.color))
    return { ...was, color: now.color, position: now.position }
  })
  return bound.some(({ colorVar }) => colorVar) ? bound : undefined
}
