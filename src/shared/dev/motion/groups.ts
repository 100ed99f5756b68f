import { type Easing, isSpringEasing } from '../../motion/easing.ts'
import { fieldKey, type KeyframeField, type KeyframeValue, type Playback } from '../../motion/fields.ts'
import { pairOf, trackValue } from '../../motion/tracks.ts'
import type { GuidText } from '../../schema/index.ts'
import { num } from '../numbers.ts'
import { cssColor } from '../paints.ts'

/** A design's motion as code takes it: tracks that one property of a style sheet holds are put together. */

export interface ResolvedKeyframe {
  timeUs: number
  value: KeyframeValue
  /** Of the way here from the keyframe before; none is linear. */
  easing?: Easing
}
export interface ResolvedProperty {
  field: KeyframeField
  /** By time. */
  keyframes: readonly ResolvedKeyframe[]
  /** Of a text that moves part by part. */
  stagger?: { grouping: 'CHARACTER' | 'WORD' | 'LINE' }
}
export interface ResolvedLayer {
  node: GuidText
  name: string
  /** The point that turns and scales leave where it is, in percent of the layer's box. */
  anchor: { x: number; y: number }
  properties: readonly ResolvedProperty[]
}
export interface ResolvedMotion {
  root: GuidText
  durationUs: number
  playback: Playback
  layers: readonly ResolvedLayer[]
}

const MOST_ANCESTORS = 400

/** The motion of a layer and all in it; null when nothing there moves. */
export function motionWithin(
  motion: ResolvedMotion,
  layer: GuidText,
  parentOf: (id: GuidText) => GuidText | null,
): ResolvedMotion | null {
  const inside = ({ node }: ResolvedLayer) => {
    let at: GuidText | null = node
    for (let i = 0; at !== null && at !== layer && i < MOST_ANCESTORS; i++) at = parentOf(at)
    return at === layer
  }
  const layers = motion.layers.filter(inside)
  return layers.length ? { ...motion, layers } : null
}

type Values = readonly (KeyframeValue | null)[]

/** What is animated together; `values` are those of the members at one time. */
export interface MotionGroup {
  key: string
  /** Of a style sheet. */
  property: string
  css: (values: Values) => string
  /** Props of a component that moves. */
  props: readonly string[]
  propValues: (values: Values) => (number | string)[]
  members: readonly string[]
}

const floatOf = (value: KeyframeValue | null | undefined, absent = 0) =>
  value?.type === 'FLOAT' ? value.value : absent
const round = (value: number) => Number(num(value))
const camel = (property: string) => property.replace(/-(\w)/g, (_, letter: string) => letter.toUpperCase())

/** Properties that are one number, with their unit. */
const SIMPLE: Readonly<Record<string, readonly [property: string, unit: string]>> = {
  OPACITY: ['opacity', ''],
  WIDTH: ['width', 'px'],
  HEIGHT: ['height', 'px'],
  CORNER_RADIUS: ['border-radius', 'px'],
  RECTANGLE_TOP_LEFT_CORNER_RADIUS: ['border-top-left-radius', 'px'],
  RECTANGLE_TOP_RIGHT_CORNER_RADIUS: ['border-top-right-radius', 'px'],
  RECTANGLE_BOTTOM_LEFT_CORNER_RADIUS: ['border-bottom-left-radius', 'px'],
  RECTANGLE_BOTTOM_RIGHT_CORNER_RADIUS: ['border-bottom-right-radius', 'px'],
  STROKE_WEIGHT: ['border-width', 'px'],
  BORDER_TOP_WEIGHT: ['border-top-width', 'px'],
  BORDER_RIGHT_WEIGHT: ['border-right-width', 'px'],
  BORDER_BOTTOM_WEIGHT: ['border-bottom-width', 'px'],
  BORDER_LEFT_WEIGHT: ['border-left-width', 'px'],
  STACK_SPACING: ['gap', 'px'],
  STACK_PADDING_TOP: ['padding-top', 'px'],
  STACK_PADDING_RIGHT: ['padding-right', 'px'],
  STACK_PADDING_BOTTOM: ['padding-bottom', 'px'],
  STACK_PADDING_LEFT: ['padding-left', 'px'],
  GRID_ROW_GAP: ['row-gap', 'px'],
  GRID_COLUMN_GAP: ['column-gap', 'px'],
}

function colorGroup(key: string, property: string): MotionGroup {
  const css = ([value]: Values) => (value?.type === 'COLOR' ? cssColor(value.value) : 'transparent')
  return {
    key,
    property,
    css,
    props: [camel(property)],
    propValues: (values) => [css(values)],
    members: [`${key}[0]`],
  }
}

/** A property with a track for both directions, or one for each. */
function pairGroup(name: 'TRANSLATION' | 'SCALE'): MotionGroup {
  const moves = name === 'TRANSLATION'
  const absent = moves ? 0 : 1
  const pair = ([both, x, y]: Values) =>
    ((both && pairOf(both)) ?? [floatOf(x, absent), floatOf(y, absent)]).map(round)
  const unit = moves ? 'px' : ''
  const key = moves ? 'translate' : 'scale'
  return {
    key,
    property: key,
    css: (values) =>
      pair(values)
        .map((value) => `${value}${unit}`)
        .join(' '),
    props: moves ? ['x', 'y'] : ['scaleX', 'scaleY'],
    propValues: pair,
    members: [`${name}_XY`, `${name}_X`, `${name}_Y`],
  }
}
const TRANSLATE = pairGroup('TRANSLATION')
const SCALE = pairGroup('SCALE')

/** Null for what neither a style sheet nor a component can animate. */
function motionGroupOf(field: KeyframeField, text: boolean): MotionGroup | null {
  const name = fieldKey(field)
  if (field.type === 'INDEXED_ITEM') {
    if (name === 'fills[0]') return colorGroup('fills', text ? 'color' : 'background-color')
    return name === 'strokes[0]' ? colorGroup('strokes', 'border-color') : null
  }
  for (const group of [TRANSLATE, SCALE]) if (group.members.includes(name)) return group
  // layers turn the other way round than pages do
  const [property, unit, sign] = name === 'ROTATION' ? ['rotate', 'deg', -1] : [...(SIMPLE[name] ?? []), 1]
  if (typeof property !== 'string') return null
  const valueOf = ([value]: Values) => round(floatOf(value) * Number(sign))
  return {
    key: property,
    property,
    css: (values) => `${valueOf(values)}${unit}`,
    props: [camel(property)],
    propValues: (values) => [valueOf(values)],
    members: [name],
  }
}

export interface Animated {
  group: MotionGroup
  /** Ascending, each once. */
  timesUs: number[]
  /** For each time. */
  values: Values[]
  easings: Easing[]
}

const LINEAR: Easing = { type: 'LINEAR' }

/** What of a layer's motion code can say, and the names of what it can't. */
export function animatedOf(
  layer: Pick<ResolvedLayer, 'properties'>,
  text: boolean,
): { animated: Animated[]; skipped: string[] } {
  const found = new Map<string, { group: MotionGroup; properties: ResolvedProperty[] }>()
  const skipped: string[] = []
  for (const property of layer.properties) {
    if (!property.keyframes.length) continue
    const { field, stagger } = property
    const group = motionGroupOf(field, text)
    if (!group || stagger)
      skipped.push(fieldKey(field) + (stagger ? ` (per ${stagger.grouping.toLowerCase()})` : ''))
    else if (found.has(group.key)) found.get(group.key)!.properties.push(property)
    else found.set(group.key, { group, properties: [property] })
  }
  return { animated: [...found.values()].map(({ group, properties }) => merged(group, properties)), skipped }
}

function merged(group: MotionGroup, properties: readonly ResolvedProperty[]): Animated {
  const tracks = group.members.map((member) =>
    properties
      .filter(({ field }) => fieldKey(field) === member)
      .flatMap(({ keyframes }) => keyframes)
      .sort((a, b) => a.timeUs - b.timeUs),
  )
  const keys = tracks.flat()
  const timesUs = [...new Set(keys.map(({ timeUs }) => timeUs))].sort((a, b) => a - b)
  // between its own keyframes a track is read off a straight line
  const plain = tracks.map((track) => track.map(({ timeUs, value }) => ({ timeUs, value })))
  return {
    group,
    timesUs,
    values: timesUs.map((time) => plain.map((track) => trackValue(track, time, 'NONE', LINEAR))),
    easings: timesUs.map((time) => keys.find(({ timeUs }) => timeUs === time)?.easing ?? LINEAR),
  }
}

/** Two keyframes and a spring between them, which a component can play as a spring. */
export const isSpringMove = ({ easings }: Animated): boolean =>
  easings.length === 2 && isSpringEasing(easings[1]!.type)
