/*
 * Draws measuring lines between the selection and the layer under the pointer while the MOVE tool
 * is active. `HoverDistances` decides whether there is something to measure, and `DistanceLines`
 * then compares both boxes in page coordinates. The camera is applied to the resulting lines
 * afterwards, so strokes and labels keep their size in px at every zoom.
 */
import { formatShortNumber } from '../../../../shared/dev/numbers.ts'
import { type DistanceLine, distanceLines } from '../../../../shared/geometry/distance-lines.ts'
import { useCamera, useEditor, useEngineSelection, useTopic } from '../../controller/hooks.ts'
import { useViewerDoc } from './viewer-doc.ts'
import './dev-mode.css'

/** Half the length of the short strokes at both ends of a measuring line, in px. */
const HALF_TICK_LENGTH = 3
/** Height of the label with the distance, in px. */
const LABEL_HEIGHT = 16

/** Shows the distances between the selected layers and the layer under the pointer. */
export function HoverDistances() {
  const { store } = useEditor()
  const { refs } = useEngineSelection(store)
  const hover = useTopic(store, 'hover', ({ hover }) => hover)
  const pointing = useTopic(store, 'tool', ({ tool }) => tool === 'MOVE')
  return pointing && hover !== null && refs.length > 0 && !refs.includes(hover) ? (
    <DistanceLines selection={refs} hovered={hover} />
  ) : null
}

function DistanceLines({ selection, hovered }: { selection: readonly string[]; hovered: string }) {
  const doc = useViewerDoc()
  const { x, y, zoom } = useCamera(useEditor().store)
  const [from, to] = [doc.unionBox(selection), doc.boundsOnPage(hovered)]
  if (!from || !to) return null
  // Converts the end points from the page to the screen. `value` is passed on unchanged, so
  // zooming doesn't alter the distance in the label. With a zoom of 2 and a camera x of 10, a page
  // x of 50 becomes 110.
  const onScreen = ({ x1, y1, x2, y2, ...line }: DistanceLine): DistanceLine => ({
    ...line,
    x1: x1 * zoom + x,
    y1: y1 * zoom + y,
    x2: x2 * zoom + x,
    y2: y2 * zoom + y,
  })
  return (
    <svg aria-hidden className="dev-measurements">
      {distanceLines(from, to).map((line, i) => (
        <Line key={i} {...onScreen(line)} />
      ))}
    </svg>
  )
}

function Line({ x1, y1, x2, y2, value, guide }: DistanceLine) {
  const line = <line x1={x1} y1={y1} x2={x2} y2={y2} data-guide={guide ? '' : undefined} />
  // Guides have neither end strokes nor a label.
  if (guide) return line
  // A line from (10, 0) to (10, 40) is upright: its end strokes are horizontal and its label is on
  // the right. Otherwise the label is below the line.
  const upright = Math.abs(x2 - x1) < Math.abs(y2 - y1)
  const [dx, dy] = upright ? [HALF_TICK_LENGTH, 0] : [0, HALF_TICK_LENGTH]
  const text = formatShortNumber(value)
  // The width is estimated from the number of characters. "8" would give 15 and is raised to 20,
  // while "123.5" gives 43.
  const width = Math.max(20, 7 * text.length + 8)
  const [middleX, middleY] = [(x1 + x2) / 2, (y1 + y2) / 2]
  const left = upright ? middleX + 4 : middleX - width / 2
  const top = upright ? middleY - LABEL_HEIGHT / 2 : middleY + 4
  return (
    <g>
      {line}
      <line x1={x1 - dx} y1={y1 - dy} x2={x1 + dx} y2={y1 + dy} />
      <line x1={x2 - dx} y1={y2 - dy} x2={x2 + dx} y2={y2 + dy} />
      <rect x={left} y={top} width={width} height={LABEL_HEIGHT} rx={2} />
      <text x={left + width / 2} y={top + LABEL_HEIGHT / 2}>
        {text}
      </text>
    </g>
  )
}
