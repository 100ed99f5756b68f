import { type Easing, isSpringEasing } from '../../motion/easing.ts'
import {
  type KeyframeField,
  type KeyframeValue,
  keyframeFieldKey,
  type Playback,
} from '../../motion/keyframe-fields.ts'
import { toXY, trackValueAt } from '../../motion/track-value.ts'
import type { GuidText } from '../../schema/index.ts'
import { formatShortNumber } from '../numbers.ts'
import { formatCssColor } from '../paints.ts'

/** Prepares the animation of a design for code. Tracks that belong to the same CSS property are combined. */

export interface ResolvedKeyframe {
  timeUs: number
  value: KeyframeValue
  /** Easing of the change from the previous keyframe to this one. Linear if absent. */
  easing?: Easing
}
export interface ResolvedProperty {
  field: KeyframeField
  /** The keyframes in ascending order of their times. */
  keyframes: readonly ResolvedKeyframe[]
  /** Set for texts whose characters, words or lines are animated one after another. */
  stagger?: { grouping: 'CHARACTER' | 'WORD' | 'LINE' }
}
export interface ResolvedLayer {
  node: GuidText
  name: string
  /** The point around which the layer is rotated and scaled, in percent of its size. */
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

/** Returns the animation of a layer and all layers inside it. Returns null if none of them is animated. */
export function filterMotionToSubtree(
  motion: ResolvedMotion,
  rootId: GuidText,
  parentOf: (id: GuidText) => GuidText | null,
): ResolvedMotion | null {
  const inside = ({ node }: ResolvedLayer) => {
    let at: GuidText | null = node
    for (let i = 0; at !== null && at !== rootId && i < MOST_ANCESTORS; i++) at = parentOf(at)
    return at === rootId
  }
  const layers = motion.layers.filter(inside)
  return layers.length ? { ...motion, layers } : null
}

type Values = readonly (KeyframeValue | null)[]

/**
 * Animation tracks that are written as one CSS property, for example those for X and Y as `translate`. `css` and
 * `propValues` get the values that all tracks in `members` have at the same time.
 */
export interface MotionGroup {
  key: string
  /** Name of the CSS property. */
  property: string
  css: (values: Values) => string
  /** Names of the corresponding properties of an animated React component. */
  props: readonly string[]
  propValues: (values: Values) => (number | string)[]
  members: readonly string[]
}

const floatOf = (value: KeyframeValue | null | undefined, absent = 0) =>
  value?.type === 'FLOAT' ? value.value : absent
const round = (value: number) => Number(formatShortNumber(value))
const camel = (property: string) => property.replace(/-(\w)/g, (_, letter: string) => letter.toUpperCase())

/** CSS properties that consist of a single number, with their unit. */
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

function createColorGroup(key: string, cssProperty: string): MotionGroup {
  const css = ([value]: Values) => (value?.type === 'COLOR' ? formatCssColor(value.value) : 'transparent')
  return {
    key,
    property: cssProperty,
    css,
    props: [camel(cssProperty)],
    propValues: (values) => [css(values)],
    members: [`${key}[0]`],
  }
}

/**
 * Returns the group for `translate` or `scale`. A document animates these either with one track for both axes, or with
 * a separate track for each axis.
 */
function createTranslateOrScaleGroup(name: 'TRANSLATION' | 'SCALE'): MotionGroup {
  const moves = name === 'TRANSLATION'
  const absent = moves ? 0 : 1
  const pair = ([both, x, y]: Values) =>
    ((both && toXY(both)) ?? [floatOf(x, absent), floatOf(y, absent)]).map(round)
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
const TRANSLATE = createTranslateOrScaleGroup('TRANSLATION')
const SCALE = createTranslateOrScaleGroup('SCALE')

/**
 * Returns the group to which an animated field belongs. Returns null for fields that neither CSS nor React components
 * can animate.
 */
function findMotionGroup(field: KeyframeField, isTextLayer: boolean): MotionGroup | null {
  const name = keyframeFieldKey(field)
  if (field.type === 'INDEXED_ITEM') {
    if (name === 'fills[0]') return createColorGroup('fills', isTextLayer ? 'color' : 'background-color')
    return name === 'strokes[0]' ? createColorGroup('strokes', 'border-color') : null
  }
  for (const group of [TRANSLATE, SCALE]) if (group.members.includes(name)) return group
  // Documents measure rotation counter-clockwise, CSS clockwise.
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

export interface AnimatedGroup {
  group: MotionGroup
  /** Times of all keyframes in ascending order, without duplicates. */
  timesUs: number[]
  /** The values of the group's tracks at each of the times. */
  values: Values[]
  easings: Easing[]
}

const LINEAR: Easing = { type: 'LINEAR' }

/** Returns the parts of a layer's animation that can be written as code, and the names of the parts that can't. */
export function groupAnimatedProperties(
  layer: Pick<ResolvedLayer, 'properties'>,
  isTextLayer: boolean,
): { animated: AnimatedGroup[]; skipped: string[] } {
  const found = new Map<string, { group: MotionGroup; properties: ResolvedProperty[] }>()
  const skipped: string[] = []
  for (const property of layer.properties) {
    if (!property.keyframes.length) continue
    const { field, stagger } = property
    const group = findMotionGroup(field, isTextLayer)
    if (!group || stagger)
      skipped.push(keyframeFieldKey(field) + (stagger ? ` (per ${stagger.grouping.toLowerCase()})` : ''))
    else if (found.has(group.key)) found.get(group.key)!.properties.push(property)
    else found.set(group.key, { group, properties: [property] })
  }
  return {
    animated: [...found.values()].map(({ group, properties }) => mergeTracks(group, properties)),
    skipped,
  }
}

function mergeTracks(group: MotionGroup, properties: readonly ResolvedProperty[]): AnimatedGroup {
  const tracks = group.members.map((member) =>
    properties
      .filter(({ field }) => keyframeFieldKey(field) === member)
      .flatMap(({ keyframes }) => keyframes)
      .sort((a, b) => a.timeUs - b.timeUs),
  )
  const keys = tracks.flat()
  const timesUs = [...new Set(keys.map(({ timeUs }) => timeUs))].sort((a, b) => a - b)
  // Tracks of the same group can have keyframes at different times. The missing values are interpolated linearly.
  const plain = tracks.map((track) => track.map(({ timeUs, value }) => ({ timeUs, value })))
  return {
    group,
    timesUs,
    values: timesUs.map((time) => plain.map((track) => trackValueAt(track, time, 'NONE', LINEAR))),
    easings: timesUs.map((time) => keys.find(({ timeUs }) => timeUs === time)?.easing ?? LINEAR),
  }
}

/**
 * Whether an animation consists of two keyframes with a spring between them. React components can play these as a real
 * spring.
 */
export const isSingleSpring = ({ easings }: AnimatedGroup): boolean =>
  easings.length === 2 && isSpringEasing(easings[1]!.type)
