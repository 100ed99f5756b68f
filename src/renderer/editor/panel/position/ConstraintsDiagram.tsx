/*
 * Draws the constraints diagram and places a button over each of its lines. One table supplies
 * both the line in the SVG and the clickable area, in the same 88 × 57 coordinates. The drawing is
 * hidden from assistive technology, so the buttons carry the labels and pressed states. Nothing is
 * stored here: clicks go out through `onClick`, and the lit lines follow from the props.
 */
import { type Mixed, useT } from '../../../design/index.ts'
import { type Constraint, pinnedSides, type Side } from './constraints.ts'

type Axis = 'horizontal' | 'vertical'
type Line = readonly [x1: number, y1: number, x2: number, y2: number]
/**
 * Used as CSS pixels for a button. This matches the lines because the SVG is shown at the size of
 * its view box. For example, the point (44, 28) lies in both centre areas, and the vertical one
 * gets the click because it is listed later.
 */
type Area = readonly [x: number, y: number, width: number, height: number]

/**
 * The lines of the constraints diagram, with the area that can be clicked for each. Where areas overlap, the later one
 * gets the click.
 */
const CONSTRAINT_LINES: readonly { axis: Axis; side: Side; line: Line; area: Area; label: string }[] = [
  { axis: 'vertical', side: 'min', line: [44, 4.5, 44, 12.5], area: [34, 0, 20, 17], label: 'Top' },
  { axis: 'vertical', side: 'max', line: [44, 44.5, 44, 52.5], area: [34, 40, 20, 17], label: 'Bottom' },
  { axis: 'horizontal', side: 'min', line: [4.5, 28.5, 12.5, 28.5], area: [0, 18, 22, 21], label: 'Left' },
  { axis: 'horizontal', side: 'max', line: [75.5, 28.5, 83.5, 28.5], area: [66, 18, 22, 21], label: 'Right' },
  {
    axis: 'horizontal',
    side: 'center',
    line: [37.5, 28.5, 50.5, 28.5],
    area: [32, 25, 24, 7],
    label: 'Center horizontally',
  },
  {
    axis: 'vertical',
    side: 'center',
    line: [44, 22, 44, 35],
    area: [40, 18, 8, 21],
    label: 'Center vertically',
  },
]

interface Props {
  horizontal: Constraint | Mixed
  vertical: Constraint | Mixed
  /**
   * `toggle` is true if Shift, Cmd or Ctrl was held during the click.
   */
  onClick: (axis: Axis, side: Side, toggle: boolean) => void
}

/** Diagram of a layer inside its frame. The user clicks a line to pin the layer to that side or to the centre. */
export function ConstraintsDiagram({ horizontal, vertical, onClick }: Props) {
  const t = useT()
  const values = { horizontal, vertical }
  const lit = (axis: Axis, side: Side) => {
    const value = values[axis]
    // A mixed value isn't a string, so no line of that axis is lit. One constraint can light
    // several lines, as `pinnedSides` returns a list.
    return typeof value === 'string' && pinnedSides(value).includes(side)
  }
  return (
    <div className="constraint-widget" role="group" aria-label={t('Constraint widget')}>
      <svg width={88} height={57} viewBox="0 0 88 57" aria-hidden>
        <rect className="constraint-frame" x={0.5} y={0.5} width={87} height={56} rx={5} />
        <rect className="constraint-layer" x={20.5} y={16.5} width={47} height={24} rx={2} />
        {CONSTRAINT_LINES.map(({ axis, side, line: [x1, y1, x2, y2] }) => (
          <line
            key={`${axis} ${side}`}
            x1={x1}
            y1={y1}
            x2={x2}
            y2={y2}
            data-lit={lit(axis, side) ? '' : undefined}
          />
        ))}
      </svg>
      {CONSTRAINT_LINES.map(({ axis, side, area: [left, top, width, height], label }) => (
        <button
          key={`${axis} ${side}`}
          type="button"
          aria-label={t(label)}
          aria-pressed={lit(axis, side)}
          style={{ left, top, width, height }}
          onPointerDown={(event) => event.preventDefault()}
          onClick={(event) => onClick(axis, side, event.shiftKey || event.metaKey || event.ctrlKey)}
        />
      ))}
    </div>
  )
}
