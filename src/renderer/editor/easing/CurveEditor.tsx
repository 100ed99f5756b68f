import { type PointerEvent, useRef } from 'react'
import {
  bezierControlPointsOf,
  DEFAULT_BOUNCE,
  DEFAULT_KEYFRAME_EASING,
  type Easing,
} from '../../../shared/motion/easing.ts'
import {
  bounceFromHandleHeight,
  evaluateEasing,
  springHandlePosition,
} from '../../../shared/motion/easing-curves.ts'
import { useT } from '../../design/index.ts'
import {
  bounceForPeak,
  type CurveLayout,
  curvePath,
  FIXED_LAYOUT,
  GRAPH_PX,
  layoutForCurve,
  springPeak,
  xToProgress,
  yToTypedValue,
  yToValue,
} from './curve.ts'
import './easing.css'

const KNOB_RADIUS = 5
const CORNER_PX = 6

interface Props {
  easing: Easing
  editable: boolean
  /**
   * Whether the graph is scaled to show curves that go far beyond the range from 0 to 1. The handle of a spring is then
   * at the curve's highest point.
   */
  adaptive?: boolean
  /** The position of the playhead along the curve, from 0 to 1; null shows no playhead. */
  progress?: number | null
  /** Called with each new easing. `commit` is true for the final value of a drag, and false while the drag goes on. */
  onChange: (easing: Easing, commit: boolean) => void
}

interface Point {
  x: number
  y: number
}

/** Shows the curve of an easing. Custom easings have handles to change the curve. */
export function CurveEditor({ easing, editable, adaptive = false, progress = null, onChange }: Props) {
  const t = useT()
  const picture = useRef<SVGSVGElement>(null)
  const dragged = useRef<Easing | null>(null)
  // during a drag the graph keeps its scale, so that the handle stays under the pointer
  const held = useRef<CurveLayout | null>(null)
  const layout = held.current ?? (adaptive ? layoutForCurve(bezierControlPointsOf(easing)) : FIXED_LAYOUT)
  const { x: xOf, y: yOf } = layout
  const heightAt = (y: number) => (adaptive ? yToTypedValue(y, layout) : yToValue(y))

  /** Returns the properties of a draggable handle. `from` converts the pointer's position to an easing. */
  const handle = (from: (at: Point) => Easing) => ({
    className: 'curve-knob',
    r: KNOB_RADIUS,
    onPointerDown(event: PointerEvent<SVGElement>) {
      if (event.button !== 0) return
      event.preventDefault()
      event.stopPropagation()
      event.currentTarget.setPointerCapture(event.pointerId)
      dragged.current = easing
      held.current = layout
    },
    onPointerMove(event: PointerEvent<SVGElement>) {
      const box = picture.current?.getBoundingClientRect()
      if (!dragged.current || !box) return
      const scale = GRAPH_PX / (box.width || GRAPH_PX)
      const next = from({ x: (event.clientX - box.left) * scale, y: (event.clientY - box.top) * scale })
      dragged.current = next
      onChange(next, false)
    },
    onPointerUp: end,
    onPointerCancel: end,
  })
  function end() {
    const last = dragged.current
    dragged.current = null
    held.current = null
    if (last) onChange(last, true)
  }

  const points = easing.easingFunctionCubicBezier ?? DEFAULT_KEYFRAME_EASING.easingFunctionCubicBezier!
  const withPoints = (change: Partial<typeof points>): Easing => ({
    type: 'CUSTOM_CUBIC_BEZIER',
    easingFunctionCubicBezier: { ...points, ...change },
  })
  const corner = (at: 0 | 1) => (
    <rect
      role="button"
      aria-label={t('Reset curve')}
      className="curve-corner"
      x={xOf(at) - CORNER_PX / 2}
      y={yOf(at) - CORNER_PX / 2}
      width={CORNER_PX}
      height={CORNER_PX}
      onClick={() => onChange(withPoints(at === 0 ? { x1: 0, y1: 0 } : { x2: 1, y2: 1 }), true)}
    />
  )
  const bounce = easing.easingFunctionSpring?.bounce ?? DEFAULT_BOUNCE
  const spring = springHandlePosition(bounce)
  const peak = adaptive ? springPeak(bounce) : { progress: spring.x, value: 1 + spring.y / 4 }
  const top = { x: xOf(peak.progress), y: yOf(peak.value) }
  const bounceAt = (y: number) =>
    adaptive ? bounceForPeak(layout.value(y)) : bounceFromHandleHeight(4 * (Math.max(1, yToValue(y)) - 1))
  return (
    <svg
      ref={picture}
      className="curve-editor"
      role="group"
      aria-label={t('Easing curve')}
      viewBox={`0 0 ${GRAPH_PX} ${GRAPH_PX}`}
    >
      <rect className="curve-unit" x={xOf(0)} y={yOf(1)} width={xOf(1) - xOf(0)} height={yOf(0) - yOf(1)} />
      {progress !== null && (
        <line className="curve-playhead" x1={xOf(progress)} x2={xOf(progress)} y1={0} y2={GRAPH_PX} />
      )}
      <path className="curve-line" d={curvePath(easing, layout)} />
      {progress !== null && (
        <circle className="curve-now" cx={xOf(progress)} cy={yOf(evaluateEasing(easing, progress))} r={3} />
      )}
      {editable && easing.type === 'CUSTOM_CUBIC_BEZIER' && (
        <>
          <line className="curve-arm" x1={xOf(0)} y1={yOf(0)} x2={xOf(points.x1)} y2={yOf(points.y1)} />
          <line className="curve-arm" x1={xOf(1)} y1={yOf(1)} x2={xOf(points.x2)} y2={yOf(points.y2)} />
          {corner(0)}
          {corner(1)}
          <circle
            cx={xOf(points.x1)}
            cy={yOf(points.y1)}
            {...handle(({ x, y }) => withPoints({ x1: xToProgress(x), y1: heightAt(y) }))}
          />
          <circle
            cx={xOf(points.x2)}
            cy={yOf(points.y2)}
            {...handle(({ x, y }) => withPoints({ x2: xToProgress(x), y2: heightAt(y) }))}
          />
        </>
      )}
      {editable && easing.type === 'CUSTOM_SPRING' && (
        <>
          <line className="curve-arm" x1={top.x} y1={yOf(1)} x2={top.x} y2={top.y} />
          <circle
            cx={top.x}
            cy={top.y}
            {...handle(({ y }) => ({
              type: 'CUSTOM_SPRING',
              easingFunctionSpring: { bounce: bounceAt(y) },
            }))}
          />
        </>
      )}
    </svg>
  )
}
