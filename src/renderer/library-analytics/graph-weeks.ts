import type { LibraryWeek } from '../../shared/cloud/analytics-routes.ts'
import { DAY, firstDayOfWeek, isSaturday, nextWeek, parseDay } from '../../shared/library-usage/calendar.ts'
import type { AssetType } from '../../shared/library-usage/usage.ts'

/**
 * The first day on which insertions were counted, by type of asset. Types without an entry have always been counted.
 */
const TRACKED_SINCE: Partial<Record<AssetType, string>> = {}

export interface GraphWeek {
  /** The first day of the week. */
  week: string
  /** Number of insertions in this week, or null if there is no data yet. */
  insertions: number | null
  /**
   * Number of insertions of the library chosen for comparison. Null if the user has chosen none, or if there is no data
   * for this week yet.
   */
  compare: number | null
  /** Whether the week ended before insertions of this type of asset were first counted. */
  unavailable: boolean
  /** Whether the data ends in the middle of this week, so that its numbers will still grow. */
  incomplete: boolean
}

const MAX_EMPTY_WEEKS = 60

/** Returns the weeks that the graph shows, up to the current one. */
export function createGraphWeeks(
  type: AssetType,
  series: readonly LibraryWeek[],
  comparedSeries: readonly LibraryWeek[] | null | undefined,
  lastDataDay: string,
  today: string,
  trackedSince = TRACKED_SINCE,
): GraphWeek[] {
  const since = trackedSince[type]
  const last = firstDayOfWeek(lastDataDay)
  const beside = comparedSeries && new Map(comparedSeries.map(({ week, insertions }) => [week, insertions]))
  const weeks = series.map(
    ({ week, insertions }): GraphWeek => ({
      week,
      insertions,
      compare: beside ? (beside.get(week) ?? 0) : null,
      unavailable: since !== undefined && parseDay(week) + 7 * DAY <= parseDay(since),
      incomplete: week === last && !isSaturday(lastDataDay),
    }),
  )
  const end = firstDayOfWeek(today)
  let week = weeks.at(-1)?.week ?? last
  for (let added = 0; added < MAX_EMPTY_WEEKS && week < end; added++) {
    week = nextWeek(week)
    weeks.push({ week, insertions: null, compare: null, unavailable: false, incomplete: false })
  }
  return weeks
}

export interface Segment {
  /** The line, as the `d` attribute of an SVG path. */
  d: string
  kind: 'data' | 'incomplete' | 'unavailable'
}

/**
 * Returns the graph's line in segments, one between every two neighbouring weeks. If one of the two weeks has no value,
 * the segment is left out.
 */
export function graphSegments(
  weeks: readonly GraphWeek[],
  valueOfWeek: (week: GraphWeek) => number | null,
  x: (index: number) => number,
  y: (value: number) => number,
): Segment[] {
  return weeks.slice(1).flatMap((week, at): Segment[] => {
    const before = weeks[at]!
    const [from, to] = [valueOfWeek(before), valueOfWeek(week)]
    if (from === null || to === null) return []
    const kind = week.incomplete
      ? 'incomplete'
      : before.unavailable || week.unavailable
        ? 'unavailable'
        : 'data'
    return [{ d: `M${x(at)},${y(from)}L${x(at + 1)},${y(to)}`, kind }]
  })
}
