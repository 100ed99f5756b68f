import { type PointerEvent, useRef } from 'react'
import { bounceAtHandle, springHandle } from '../../../shared/motion/curves.ts'
import { DEFAULT_KEYFRAME_EASING, type Easing, USUAL_BOUNCE } from '../../../shared/motion/easing.ts'
import { useT } from '../../design/index.ts'
import { curvePath, GRAPH_PX, progressAt, UNIT, valueAt, xOf, yOf } from './curve.ts'
import './easing.css'

const KNOB = 5
const SQUARE = 6

interface Props {
  easing: Easing
  editable: boolean
  /** `commit`: the value that ends a drag. */
  onChange: (easing: Easing, commit: boolean) => void
}

interface Point {
  x: number
  y: number
}

/** An easing's curve; custom ones have handles. */
export function CurveEditor({ easing, editable, onChange }: Props) {
  const t = useT()
  const picture = useRef<SVGSVGElement>(null)
  const dragged = useRef<Easing | null>(null)

  /** A handle that turns the pointer's place into an easing. */
  const handle = (from: (at: Point) => Easing) => ({
    className: 'curve-knob',
    r: KNOB,
    onPointerDown(event: PointerEvent<SVGElement>) {
      if (event.button !== 0) return
      event.preventDefault()
      event.stopPropagation()
      event.currentTarget.setPointerCapture(event.pointerId)
      dragged.current = easing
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
      x={xOf(at) - SQUARE / 2}
      y={yOf(at) - SQUARE / 2}
      width={SQUARE}
      height={SQUARE}
      onClick={() => onChange(withPoints(at === 0 ? { x1: 0, y1: 0 } : { x2: 1, y2: 1 }), true)}
    />
  )
  const spring = springHandle(easing.easingFunctionSpring?.bounce ?? USUAL_BOUNCE)
  const top = { x: xOf(spring.x), y: yOf(1 + spring.y / 4) }
  return (
    <svg
      ref={picture}
      className="curve-editor"
      role="group"
      aria-label={t('Easing curve')}
      viewBox={`0 0 ${GRAPH_PX} ${GRAPH_PX}`}
    >
      <rect className="curve-unit" x={xOf(0)} y={yOf(1)} width={UNIT} height={UNIT} />
      <path className="curve-line" d={curvePath(easing)} />
      {editable && easing.type === 'CUSTOM_CUBIC_BEZIER' && (
        <>
          <line className="curve-arm" x1={xOf(0)} y1={yOf(0)} x2={xOf(points.x1)} y2={yOf(points.y1)} />
          <line className="curve-arm" x1={xOf(1)} y1={yOf(1)} x2={xOf(points.x2)} y2={yOf(points.y2)} />
          {corner(0)}
          {corner(1)}
          <circle
            cx={xOf(points.x1)}
            cy={yOf(points.y1)}
            {...handle(({ x, y }) => withPoints({ x1: progressAt(x), y1: valueAt(y) }))}
          />
          <circle
            cx={xOf(points.x2)}
            cy={yOf(points.y2)}
            {...handle(({ x, y }) => withPoints({ x2: progressAt(x), y2: valueAt(y) }))}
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
              easingFunctionSpring: { bounce: bounceAtHandle(4 * (Math.max(1, valueAt(y)) - 1)) },
            }))}
          />
        </>
      )}
    </svg>
  )
}
