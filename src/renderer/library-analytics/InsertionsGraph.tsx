import { type PointerEvent, useEffect, useRef, useState } from 'react'
import type { LibraryWeek } from '../../shared/cloud/analytics-routes.ts'
import { DAY, formatDay, nextWeek, parseDay } from '../../shared/library-usage/calendar.ts'
import type { AssetType } from '../../shared/library-usage/usage.ts'
import { useT } from '../design/index.ts'
import { createGraphWeeks, type GraphWeek, graphSegments } from './graph-weeks.ts'
import { formatCount, formatShortDay, insertionsText } from './usage-figures.ts'

/** Height of the graph, in px. */
const HEIGHT = 200
/** Space around the plotted lines for labels, in px. */
const MARGINS = { top: 12, right: 16, bottom: 24, left: 44 }
/** Minimum distance between the labels of two weeks, in px. */
const MIN_LABEL_DISTANCE = 72
const GRID_LINES = 4

/**
 * Returns the highest value of the vertical axis. It is at least `highestValue`, and a round number that the grid lines
 * divide evenly.
 */
export function axisMaximum(highestValue: number): number {
  const step = Math.max(1, highestValue / GRID_LINES)
  const power = 10 ** Math.floor(Math.log10(step))
  const round = [1, 2, 2.5, 5, 10].find((each) => each * power >= step && Number.isInteger(each * power))
  return (round ?? 10) * power * GRID_LINES
}

interface InsertionsGraphProps {
  type: AssetType
  data: { series: readonly LibraryWeek[]; compare?: readonly LibraryWeek[]; throughDay: string }
  name: string
  /** Name of the library whose insertions are shown for comparison. */
  beside?: string
  today: string
}

export function InsertionsGraph({
  type: assetType,
  data,
  name: libraryName,
  beside: comparedLibraryName,
  today,
}: InsertionsGraphProps) {
  const t = useT()
  const box = useRef<HTMLDivElement>(null)
  const [width, setWidth] = useState(0)
  const [at, setAt] = useState<number | null>(null)
  useEffect(() => {
    const element = box.current
    if (!element) return
    const sizes = new ResizeObserver(() => setWidth(element.clientWidth))
    sizes.observe(element)
    return () => sizes.disconnect()
  }, [])

  const weeks = createGraphWeeks(assetType, data.series, data.compare, data.throughDay, today)
  const top = axisMaximum(Math.max(...weeks.flatMap((week) => [week.insertions ?? 0, week.compare ?? 0])))
  const room = Math.max(0, width - MARGINS.left - MARGINS.right)
  const step = weeks.length > 1 ? room / (weeks.length - 1) : 0
  const round = (value: number) => Math.round(value * 10) / 10
  const x = (index: number) => round(MARGINS.left + (weeks.length > 1 ? index * step : room / 2))
  const y = (value: number) =>
    round(HEIGHT - MARGINS.bottom - (value / top) * (HEIGHT - MARGINS.top - MARGINS.bottom))
  const each = Math.max(1, Math.ceil(MIN_LABEL_DISTANCE / (step || MIN_LABEL_DISTANCE)))
  const lines = [
    ...(data.compare ? [{ of: 'beside', value: (week: GraphWeek) => week.compare }] : []),
    { of: 'own', value: (week: GraphWeek) => week.insertions },
  ]
  const selectWeekAtPointer = (event: PointerEvent<SVGSVGElement>) => {
    const left = event.clientX - event.currentTarget.getBoundingClientRect().left - MARGINS.left
    const index = step ? Math.round(left / step) : 0
    setAt(Math.min(weeks.length - 1, Math.max(0, index)))
  }
  const shown = at === null ? undefined : weeks[at]

  return (
    <figure className="figures-graph">
      <figcaption>
        <h3>{t('Insertions per week')}</h3>
        <ul>
          <Legend of="own" label={libraryName} />
          {data.compare && <Legend of="beside" label={comparedLibraryName ?? t('Library')} />}
          {weeks.some(({ unavailable }) => unavailable) && (
            <Legend of="unavailable" label={t('Not counted')} />
          )}
          {weeks.some(({ incomplete }) => incomplete) && (
            <Legend of="incomplete" label={t('Week in progress')} />
          )}
        </ul>
      </figcaption>
      <div ref={box} className="figures-plot" style={{ height: HEIGHT }}>
        {width > 0 && (
          <svg
            width={width}
            height={HEIGHT}
            role="img"
            aria-label={weeks
              .filter(({ insertions }) => insertions !== null)
              .map(({ week, insertions }) => `${formatShortDay(week)}: ${insertionsText(insertions!)}`)
              .join(', ')}
            onPointerMove={selectWeekAtPointer}
            onPointerLeave={() => setAt(null)}
          >
            {Array.from({ length: GRID_LINES + 1 }, (_, line) => (line * top) / GRID_LINES).map((value) => (
              <g key={value} className="figures-grid">
                <line x1={MARGINS.left} x2={width - MARGINS.right} y1={y(value)} y2={y(value)} />
                <text x={MARGINS.left - 12} y={y(value)} dy="0.35em" textAnchor="end">
                  {formatCount(value)}
                </text>
              </g>
            ))}
            {weeks.map(
              ({ week }, index) =>
                // if there isn't enough space for all labels, skip some; count back from the newest week, so that it
                // always has a label
                (weeks.length - 1 - index) % each === 0 && (
                  <text
                    key={week}
                    className="figures-week"
                    x={x(index)}
                    y={HEIGHT - 6}
                    textAnchor={index === weeks.length - 1 && weeks.length > 1 ? 'end' : 'middle'}
                  >
                    {formatShortDay(week)}
                  </text>
                ),
            )}
            {shown && <line className="figures-at" x1={x(at!)} x2={x(at!)} y1={MARGINS.top} y2={y(0)} />}
            {lines.map(({ of, value }) => (
              <g key={of} className="figures-line" data-of={of}>
                {graphSegments(weeks, value, x, y).map(({ d, kind }) => (
                  <path key={d} d={d} data-kind={kind} />
                ))}
                {weeks.map((week, index) => {
                  const count = value(week)
                  if (count === null) return null
                  const isAt = index === at
                  return (
                    <circle
                      key={week.week}
                      cx={x(index)}
                      cy={y(count)}
                      r={isAt ? 4.5 : 3}
                      data-open={week.incomplete ? '' : undefined}
                    />
                  )
                })}
              </g>
            ))}
          </svg>
        )}
        {shown && (
          <div
            className="figures-tip"
            data-side={at! > weeks.length / 2 ? 'left' : 'right'}
            style={{ left: x(at!) }}
          >
            <strong>
              {formatShortDay(shown.week)} – {formatShortDay(formatDay(parseDay(nextWeek(shown.week)) - DAY))}
            </strong>
            {shown.insertions === null ? (
              <span>{t('No data yet')}</span>
            ) : (
              <>
                <Legend of="own" label={insertionsText(shown.insertions)} />
                {shown.compare !== null && <Legend of="beside" label={insertionsText(shown.compare)} />}
              </>
            )}
          </div>
        )}
      </div>
    </figure>
  )
}

const Legend = ({ of, label }: { of: string; label: string }) => (
  <li className="figures-legend" data-of={of}>
    {label}
  </li>
)
