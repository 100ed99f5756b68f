import type { LibraryWeek } from '../../shared/cloud/analytics-routes.ts'
import type { AssetType } from '../../shared/library-usage/usage.ts'
import { DAY, isSaturday, nextWeek, parseDay, weekOf } from '../../shared/library-usage/weeks.ts'

/** The first day from which a type's actions were counted; missing where they always were. */
const TRACKED_SINCE: Partial<Record<AssetType, string>> = {}

export interface GraphWeek {
  /** Its first day. */
  week: string
  /** Null where there is no data yet. */
  insertions: number | null
  /** Of the library beside; null without one. */
  compare: number | null
  /** Nobody counted then. */
  unavailable: boolean
  /** Still running. */
  incomplete: boolean
}

const MOST_EMPTY = 60

/** The weeks of a graph, up to today's. */
export function graphWeeks(
  type: AssetType,
  series: readonly LibraryWeek[],
  compare: readonly LibraryWeek[] | null | undefined,
  throughDay: string,
  today: string,
  tracked = TRACKED_SINCE,
): GraphWeek[] {
  const since = tracked[type]
  const last = weekOf(throughDay)
  const beside = compare && new Map(compare.map(({ week, insertions }) => [week, insertions]))
  const weeks = series.map(
    ({ week, insertions }): GraphWeek => ({
      week,
      insertions,
      compare: beside ? (beside.get(week) ?? 0) : null,
      unavailable: since !== undefined && parseDay(week) + 7 * DAY <= parseDay(since),
      incomplete: week === last && !isSaturday(throughDay),
    }),
  )
  const end = weekOf(today)
  let week = weeks.at(-1)?.week ?? last
  for (let added = 0; added < MOST_EMPTY && week < end; added++) {
    week = nextWeek(week)
    weeks.push({ week, insertions: null, compare: null, unavailable: false, incomplete: false })
  }
  return weeks
}

export interface Segment {
  /** Of an SVG path. */
  d: string
  kind: 'data' | 'incomplete' | 'unavailable'
}

/** A line between each two neighbouring weeks that have a value: elsewhere the graph has gaps. */
export function segments(
  weeks: readonly GraphWeek[],
  value: (week: GraphWeek) => number | null,
  x: (index: number) => number,
  y: (value: number) => number,
): Segment[] {
  return weeks.slice(1).flatMap((week, at): Segment[] => {
    const before = weeks[at]!
    const [from, to] = [value(before), value(week)]
    if (from === null || to === null) return []
    const kind = week.incomplete
      ? 'incomplete'
      : before.unavailable || week.unavailable
        ? 'unavailable'
        : 'data'
    return [{ d: `M${x(at)},${y(from)}L${x(at + 1)},${y(to)}`, kind }]
  })
}
