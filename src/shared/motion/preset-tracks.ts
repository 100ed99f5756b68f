import type { TextElementDelayOrder } from '../schema/index.ts'
import type { Easing } from './easing.ts'
import { type Amount, animate, type PresetOutput, type TrackOperation, tween } from './tweens.ts'

/** Creates the tracks of each animation preset from its settings, its duration in seconds and its easing. */

export type PropValue = number | string | boolean
export type PresetProps = Readonly<Record<string, PropValue>>
type Build = (props: PresetProps, duration: number, easing: Easing) => PresetOutput

const number = (props: PresetProps, key: string, absent: number): number => {
  const value = props[key]
  return typeof value === 'number' ? value : absent
}
const text = (props: PresetProps, key: string, absent: string): string => {
  const value = props[key]
  return typeof value === 'string' ? value : absent
}
const share = (percent: number) => Math.min(1, Math.max(0, percent / 100))

const TOWARDS: Readonly<Record<string, readonly [number, number]>> = {
  left: [-1, 0],
  right: [1, 0],
  top: [0, -1],
  bottom: [0, 1],
  top_left: [-Math.SQRT1_2, -Math.SQRT1_2],
  top_right: [Math.SQRT1_2, -Math.SQRT1_2],
  bottom_left: [-Math.SQRT1_2, Math.SQRT1_2],
  bottom_right: [Math.SQRT1_2, Math.SQRT1_2],
}

/** Returns a movement of the given distance. Diagonal movements are as long as horizontal ones. */
function along(direction: string, distance: number): { x: number; y: number } {
  const [x, y] = TOWARDS[direction] ?? TOWARDS.left!
  return { x: x * distance + 0, y: y * distance + 0 }
}
const back = ({ x, y }: { x: number; y: number }) => ({ x: -x + 0, y: -y + 0 })
const HERE = { x: 0, y: 0 }

/** Creates a preset that animates fields from one value to another. */
const only =
  (
    fields: readonly string[],
    mode: TrackOperation,
    ends: (props: PresetProps) => readonly [Amount, Amount],
  ): Build =>
  (props, duration, easing) => {
    const [from, to] = ends(props)
    return { tracks: fields.map((field) => animate(field, tween({ mode, duration, from, to, easing }))) }
  }

export const PRESET_TRACKS: Readonly<Record<string, Build>> = {
  opacity: only(['OPACITY'], 'SCALE', (props) => {
    const type = text(props, 'type', 'fadeIn')
    const amount = number(props, 'amount', 0) / 100
    if (type === 'fadeIn') return [amount, 1]
    if (type === 'fadeOut') return [1, amount]
    return [number(props, 'start', 0) / 100, number(props, 'end', 100) / 100]
  }),
  position: only(['TRANSLATION_XY'], 'OFFSET', (props) => {
    const type = text(props, 'type', 'slide_in')
    const travel = along(text(props, 'direction', 'left'), number(props, 'distance', 200))
    if (type === 'slide_in') return [back(travel), HERE]
    if (type === 'slide_out') return [HERE, travel]
    return [
      { x: number(props, 'startX', 200), y: number(props, 'startY', 200) },
      { x: number(props, 'endX', 0), y: number(props, 'endY', 0) },
    ]
  }),
  rotation: only(['ROTATION'], 'OFFSET', (props) => {
    const type = text(props, 'type', 'rotateIn')
    const sign = text(props, 'direction', 'clockwise') === 'counterclockwise' ? -1 : 1
    const amount = sign * number(props, 'amount', 180)
    if (type === 'rotateIn') return [amount, 0]
    if (type === 'rotateOut') return [0, -amount]
    return [number(props, 'start', 180), number(props, 'end', 0)]
  }),
  scale: only(['SCALE_XY'], 'SCALE', (props) => {
    const type = text(props, 'type', 'scaleIn')
    const amount = number(props, 'amount', 0) / 100
    if (type === 'scaleIn') return [amount, 1]
    if (type === 'scaleOut') return [1, amount]
    return [number(props, 'start', 0) / 100, number(props, 'end', 100) / 100]
  }),
  size: only(['WIDTH', 'HEIGHT'], 'OFFSET', (props) => {
    const type = text(props, 'type', 'resize_in')
    const amount = number(props, 'amount', 50)
    if (type === 'resize_in') return [-amount, 0]
    if (type === 'resize_out') return [0, -amount]
    return [number(props, 'start', 50), number(props, 'end', 100)]
  }),
  cornerRadius: only(['CORNER_RADIUS'], 'OFFSET', (props) => {
    const type = text(props, 'type', 'roundIn')
    const amount = number(props, 'amount', 10)
    if (type === 'roundOut') return [amount, 0]
    return type === 'custom' ? [number(props, 'start', 0), number(props, 'end', 10)] : [0, amount]
  }),
  path: (props, duration, easing) => {
    const trim = (end: 'START' | 'END', from: number, to: number) =>
      animate(`PATH_TRIM_${end}`, tween({ mode: 'SET', duration, from, to, easing }))
    const type = text(props, 'type', 'draw')
    const segment = share(number(props, 'segment', 10))
    if (type === 'erase') return { tracks: [trim('START', 0, 1)] }
    if (type === 'travel') return { tracks: [trim('START', 0, 1 - segment), trim('END', segment, 1)] }
    if (type === 'custom')
      return { tracks: [trim('END', number(props, 'start', 0) / 100, number(props, 'end', 100) / 100)] }
    return { tracks: [trim('END', 0, 1)] }
  },
  text: (props, duration) => {
    const by = text(props, 'revealBy', 'character')
    const easing: Easing = { type: 'HOLD' }
    return {
      tracks: [animate('OPACITY', tween({ mode: 'SCALE', duration, from: 0, to: 1, easing }))],
      textStagger: {
        grouping: by === 'word' ? 'WORD' : by === 'line' ? 'LINE' : 'CHARACTER',
        order: 'LEFT_RIGHT',
        overlap: 0,
        clipContent: false,
      },
    }
  },
  textStagger: (props, duration, easing) => {
    const leaves = text(props, 'animationDirection', 'in') === 'out'
    const part = (field: string, mode: TrackOperation, away: Amount, home: Amount) => {
      const [from, to] = leaves ? [home, away] : [away, home]
      return animate(field, tween({ mode, duration, from, to, easing }))
    }
    const travel = along(text(props, 'positionDirection', 'top'), number(props, 'positionDistance', 40))
    const grouping = text(props, 'textDelayGrouping', 'CHARACTER')
    const order = text(props, 'textDelayOrder', 'LEFT_RIGHT')
    return {
      tracks: [
        ...(props.position === false
          ? []
          : [part('TRANSLATION_XY', 'OFFSET', leaves ? travel : back(travel), HERE)]),
        ...(props.rotation === true
          ? [part('ROTATION', 'OFFSET', number(props, 'rotationAmount', 180), 0)]
          : []),
        ...(props.scale === true
          ? [part('SCALE_XY', 'SCALE', number(props, 'scaleAmount', 120) / 100, 1)]
          : []),
        ...(props.opacity === true
          ? [part('OPACITY', 'SCALE', number(props, 'opacityAmount', 0) / 100, 1)]
          : []),
      ],
      textStagger: {
        grouping: grouping === 'WORD' || grouping === 'LINE' ? grouping : 'CHARACTER',
        order: ORDERS.find((one) => one === order) ?? 'LEFT_RIGHT',
        overlap: Math.min(100, Math.max(0, number(props, 'presetStaggerOverlap', 50))),
        clipContent: props.clipContent === true,
      },
    }
  },
}

export const ORDERS: readonly TextElementDelayOrder[] = [
  'LEFT_RIGHT',
  'RIGHT_LEFT',
  'CENTER_OUT',
  'EDGES_IN',
  'RANDOM',
]
