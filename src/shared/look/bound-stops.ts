import type { EngineNodeChange } from '../schema/index.ts'

type Paint = NonNullable<EngineNodeChange['fillPaints']>[number]
type Stop = NonNullable<Paint['stops']>[number]

const TOLERANCE = 1e-6
const isSameColor = (a: Stop['color'], b: Stop['color']) =>
  (['r', 'g', 'b', 'a'] as const).every((channel) => Math.abs(a[channel] - b[channel]) < TOLERANCE)

/**
 * A gradient's new stops with the variables of the old ones; undefined where none is left. Stops that were moved,
 * turned round or given new neighbours keep theirs: one is known by its colour.
 */
export function boundStops({ stops = [], stopsVar = [] }: Paint, next: readonly Stop[]): Paint['stopsVar'] {
  const left = new Set(stopsVar.keys())
  const take = (isIt: (was: Stop) => boolean) => {
    for (const i of left) {
      if (!stops[i] || !isIt(stops[i])) continue
      left.delete(i)
      return stopsVar[i]
    }
    return undefined
  }
  // what stands where it stood comes first, or a new stop of the same colour would take its variable
  const still = next.map((now) =>
    take((was) => isSameColor(was.color, now.color) && Math.abs(was.position - now.position) < TOLERANCE),
  )
  const bound = next.map((now, i) => {
    const was = still[i] ?? take(({ color }) => isSameColor(color, now.color))
    return { ...was, color: now.color, position: now.position }
  })
  return bound.some(({ colorVar }) => colorVar) ? bound : undefined
}
