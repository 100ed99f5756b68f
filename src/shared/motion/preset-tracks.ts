/*
 * Holds, for each preset key, the function that turns settings into tracks. Most presets only pick
 * a start and an end value and leave the rest to `createSimplePreset`, which applies the pair to
 * each of the preset's fields. The path and text presets build their output themselves, because
 * they need several different tracks or information about staggering. Settings are read through
 * helpers that replace a missing or wrongly typed value with a default, so these functions can run
 * on incomplete props. Percentages become fractions here, and a movement or offset ends or starts
 * at 0 where the layer is at its own place.
 */
import type { TextElementDelayOrder } from '../schema/index.ts'
import {
  createTrack,
  createTween,
  type PresetOutput,
  type TrackOperation,
  type TweenValue,
} from './create-track.ts'
import type { Easing } from './easing.ts'

/** Creates the tracks of each animation preset from its settings, its duration in seconds and its easing. */

export type PresetPropValue = number | string | boolean
export type PresetProps = Readonly<Record<string, PresetPropValue>>
type CreatePresetTracks = (props: PresetProps, duration: number, easing: Easing) => PresetOutput

/**
 * A value of another type, such as the string "3", counts as missing and gives the default instead
 * of an error.
 */
const numberProp = (props: PresetProps, key: string, defaultValue: number): number => {
  const value = props[key]
  return typeof value === 'number' ? value : defaultValue
}
const textProp = (props: PresetProps, key: string, defaultValue: string): string => {
  const value = props[key]
  return typeof value === 'string' ? value : defaultValue
}
/**
 * Clamps to 0–1: 10 gives 0.1, and 150 gives 1.
 */
const percentToFraction = (percent: number) => Math.min(1, Math.max(0, percent / 100))

/**
 * Vectors of length 1 with y pointing down, so top is negative. Each diagonal part is √½: a
 * distance of 200 to the top left moves about 141.4 along both axes.
 */
const DIRECTION_VECTORS: Readonly<Record<string, readonly [number, number]>> = {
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
function offsetInDirection(direction: string, distance: number): { x: number; y: number } {
  // A direction that the table lacks, such as "up", falls back to left.
  const [x, y] = DIRECTION_VECTORS[direction] ?? DIRECTION_VECTORS.left!
  // Adding 0 turns -0 into 0. A distance of 0 to the left would otherwise give x as -0, which
  // `Object.is` and the tests' `toEqual` tell apart from 0.
  return { x: x * distance + 0, y: y * distance + 0 }
}
const invertOffset = ({ x, y }: { x: number; y: number }) => ({ x: -x + 0, y: -y + 0 })
/**
 * One object shared by several presets, so it must not be changed in place.
 */
const NO_OFFSET = { x: 0, y: 0 }

/** Creates a preset that animates fields from one value to another. */
const createSimplePreset =
  (
    fields: readonly string[],
    mode: TrackOperation,
    ends: (props: PresetProps) => readonly [TweenValue, TweenValue],
  ): CreatePresetTracks =>
  (props, duration, easing) => {
    // The ends are computed once and used for all fields, which is how the size preset gives width
    // and height the same change.
    const [from, to] = ends(props)
    return {
      tracks: fields.map((field) => createTrack(field, createTween({ mode, duration, from, to, easing }))),
    }
  }

export const PRESET_TRACKS: Readonly<Record<string, CreatePresetTracks>> = {
  opacity: createSimplePreset(['OPACITY'], 'SCALE', (props) => {
    // A type that is neither fadeIn nor fadeOut uses the start and end settings. The same pattern
    // holds for position, rotation, scale and size.
    const type = textProp(props, 'type', 'fadeIn')
    const amount = numberProp(props, 'amount', 0) / 100
    if (type === 'fadeIn') return [amount, 1]
    if (type === 'fadeOut') return [1, amount]
    return [numberProp(props, 'start', 0) / 100, numberProp(props, 'end', 100) / 100]
  }),
  position: createSimplePreset(['TRANSLATION_XY'], 'OFFSET', (props) => {
    const type = textProp(props, 'type', 'slide_in')
    const travel = offsetInDirection(textProp(props, 'direction', 'left'), numberProp(props, 'distance', 200))
    // The direction is the way the layer moves, not the side it comes from. Sliding in to the left
    // by 200 starts at x = 200 and ends at 0, and sliding out to the left goes on from 0 to -200.
    if (type === 'slide_in') return [invertOffset(travel), NO_OFFSET]
    if (type === 'slide_out') return [NO_OFFSET, travel]
    return [
      { x: numberProp(props, 'startX', 200), y: numberProp(props, 'startY', 200) },
      { x: numberProp(props, 'endX', 0), y: numberProp(props, 'endY', 0) },
    ]
  }),
  rotation: createSimplePreset(['ROTATION'], 'OFFSET', (props) => {
    const type = textProp(props, 'type', 'rotateIn')
    const sign = textProp(props, 'direction', 'clockwise') === 'counterclockwise' ? -1 : 1
    const amount = sign * numberProp(props, 'amount', 180)
    if (type === 'rotateIn') return [amount, 0]
    // Negated so that both types turn the same way: with 180, in runs from 180 to 0 and out from 0
    // to -180. The direction setting has no effect on the custom start and end.
    if (type === 'rotateOut') return [0, -amount]
    return [numberProp(props, 'start', 180), numberProp(props, 'end', 0)]
  }),
  scale: createSimplePreset(['SCALE_XY'], 'SCALE', (props) => {
    const type = textProp(props, 'type', 'scaleIn')
    const amount = numberProp(props, 'amount', 0) / 100
    if (type === 'scaleIn') return [amount, 1]
    if (type === 'scaleOut') return [1, amount]
    return [numberProp(props, 'start', 0) / 100, numberProp(props, 'end', 100) / 100]
  }),
  size: createSimplePreset(['WIDTH', 'HEIGHT'], 'OFFSET', (props) => {
    const type = textProp(props, 'type', 'resize_in')
    const amount = numberProp(props, 'amount', 50)
    // The amount is subtracted from the size, so the layer starts 50 smaller by default and grows
    // to its own size.
    if (type === 'resize_in') return [-amount, 0]
    if (type === 'resize_out') return [0, -amount]
    return [numberProp(props, 'start', 50), numberProp(props, 'end', 100)]
  }),
  cornerRadius: createSimplePreset(['CORNER_RADIUS'], 'OFFSET', (props) => {
    const type = textProp(props, 'type', 'roundIn')
    const amount = numberProp(props, 'amount', 10)
    if (type === 'roundOut') return [amount, 0]
    // Unlike the presets above, an unknown type acts like roundIn here, and only "custom" reads
    // start and end.
    return type === 'custom' ? [numberProp(props, 'start', 0), numberProp(props, 'end', 10)] : [0, amount]
  }),
  path: (props, duration, easing) => {
    // Trim values are fractions of the path, written with SET rather than relative to the layer's
    // own value.
    const trim = (end: 'START' | 'END', from: number, to: number) =>
      createTrack(`PATH_TRIM_${end}`, createTween({ mode: 'SET', duration, from, to, easing }))
    const type = textProp(props, 'type', 'draw')
    const segment = percentToFraction(numberProp(props, 'segment', 10))
    if (type === 'erase') return { tracks: [trim('START', 0, 1)] }
    // Both ends move at the same pace and stay one segment apart. With 10 percent, the start runs
    // from 0 to 0.9 and the end from 0.1 to 1. Clamping the segment keeps both within the path.
    if (type === 'travel') return { tracks: [trim('START', 0, 1 - segment), trim('END', segment, 1)] }
    if (type === 'custom')
      return {
        tracks: [trim('END', numberProp(props, 'start', 0) / 100, numberProp(props, 'end', 100) / 100)],
      }
    return { tracks: [trim('END', 0, 1)] }
  },
  text: (props, duration) => {
    const by = textProp(props, 'revealBy', 'character')
    // The easing that the caller chose is not used. This preset always holds.
    const easing: Easing = { type: 'HOLD' }
    return {
      tracks: [createTrack('OPACITY', createTween({ mode: 'SCALE', duration, from: 0, to: 1, easing }))],
      textStagger: {
        grouping: by === 'word' ? 'WORD' : by === 'line' ? 'LINE' : 'CHARACTER',
        order: 'LEFT_RIGHT',
        overlap: 0,
        clipContent: false,
      },
    }
  },
  textStagger: (props, duration, easing) => {
    const leaves = textProp(props, 'animationDirection', 'in') === 'out'
    const part = (field: string, mode: TrackOperation, away: TweenValue, home: TweenValue) => {
      // The parts are described by their values away from and at home. Swapping the two turns an
      // entrance into an exit.
      const [from, to] = leaves ? [home, away] : [away, home]
      return createTrack(field, createTween({ mode, duration, from, to, easing }))
    }
    // The text moves the same way in both cases. With the defaults, it enters from y = 40 up to 0
    // and leaves from 0 up to -40.
    const travel = offsetInDirection(
      textProp(props, 'positionDirection', 'top'),
      numberProp(props, 'positionDistance', 40),
    )
    const grouping = textProp(props, 'textDelayGrouping', 'CHARACTER')
    const order = textProp(props, 'textDelayOrder', 'LEFT_RIGHT')
    // Position is on unless it is exactly false, while the other parts are off unless exactly
    // true. With empty props the only track is therefore the movement. If all parts are off, the
    // track list is empty but the stagger settings are still returned.
    return {
      tracks: [
        ...(props.position === false
          ? []
          : [part('TRANSLATION_XY', 'OFFSET', leaves ? travel : invertOffset(travel), NO_OFFSET)]),
        ...(props.rotation === true
          ? [part('ROTATION', 'OFFSET', numberProp(props, 'rotationAmount', 180), 0)]
          : []),
        ...(props.scale === true
          ? [part('SCALE_XY', 'SCALE', numberProp(props, 'scaleAmount', 120) / 100, 1)]
          : []),
        ...(props.opacity === true
          ? [part('OPACITY', 'SCALE', numberProp(props, 'opacityAmount', 0) / 100, 1)]
          : []),
      ],
      textStagger: {
        grouping: grouping === 'WORD' || grouping === 'LINE' ? grouping : 'CHARACTER',
        order: TEXT_ELEMENT_ORDERS.find((one) => one === order) ?? 'LEFT_RIGHT',
        overlap: Math.min(100, Math.max(0, numberProp(props, 'presetStaggerOverlap', 50))),
        clipContent: props.clipContent === true,
      },
    }
  },
}

/**
 * The textStagger preset reads this list when it is called, so it may stand below the table as
 * long as no preset runs while the module loads. An order that isn't listed becomes LEFT_RIGHT.
 */
export const TEXT_ELEMENT_ORDERS: readonly TextElementDelayOrder[] = [
  'LEFT_RIGHT',
  'RIGHT_LEFT',
  'CENTER_OUT',
  'EDGES_IN',
  'RANDOM',
]
