/*
 * Links the channel names of animation scripts with layers and their stored keyframes. A table
 * holds one spec per channel, built by small factories, and the exported functions look up that
 * table, so the rules for a channel are kept in one place. For a node, a spec gives the value
 * without animation and the field its keyframes are stored under. Values pass through in both
 * directions: toKeyframeValue converts them for writing and readScriptKeyframes converts them
 * back, with the same change of sign, so rotation survives a round trip.
 */
import type { NodeRecord } from '../../../../../../engine/index.ts'
import { valueOrDefault } from '../../../../../shared/document/index.ts'
import { isAutoLayoutMode, isGroup } from '../../../../../shared/document/layer-kinds.ts'
import {
  type KeyframeField,
  type KeyframeValue,
  keyframeFieldKey,
} from '../../../../../shared/motion/keyframe-fields.ts'
import type { Channel, ChannelValue } from '../../../../../shared/motion/script/parse-values.ts'
import type { ScriptKeyframe } from '../../../../../shared/motion/script/write-keyframes.ts'
import type { TimelineTrack } from '../../../../../shared/motion/timeline-records.ts'
import type { EnginePaint, NodeChange } from '../../../../../shared/schema/index.ts'

/**
 * Describes how a property of an animation script, such as `x` or `fill`, is stored in a layer and in its keyframes.
 */
interface ChannelSpec {
  /** Returns the property's value without animation, or null if the layer doesn't have this property. */
  rest(node: NodeRecord): ChannelValue | null
  /**
   * Returns the field that the property's keyframes are stored under, or null if there is no paint
   * or blur to point to. Fields of type PROPERTY are returned without looking at the node, so only
   * `rest` tells whether the layer has the property.
   */
  field(node: NodeRecord): KeyframeField | null
  /**
   * Whether positive values become negative and vice versa. Scripts rotate clockwise, as CSS does, but keyframes
   * counter-clockwise.
   */
  turned?: true
  /**
   * Set if X and Y can also be animated together in a single track. Contains the field of that track, the axis of this
   * property, and the kind of track.
   */
  part?: readonly [both: string, axis: 'x' | 'y', kind: 'POSITION' | 'SCALE']
}

/**
 * Arc angles are stored in radians, but channels use degrees: 2π * DEGREES is 360.
 */
const DEGREES = 180 / Math.PI
const propertyFieldReader = (name: string) => () => ({ type: 'PROPERTY', name }) as const
/**
 * For channels that are relative to the layer's own placement. The value at rest is a constant and
 * the node isn't read: a layer placed at x = 300 still has 0 for `x`. `more` is spread last, so it
 * can add `turned` or `part`.
 */
const channelWithDefault = (name: string, value: number, more: Partial<ChannelSpec> = {}): ChannelSpec => ({
  rest: () => value,
  field: propertyFieldReader(name),
  ...more,
})
/**
 * For channels whose value at rest is read from the layer. `rest` decides whether the layer has
 * the property.
 */
const layerChannel = (name: string, rest: ChannelSpec['rest']): ChannelSpec => ({
  rest,
  field: propertyFieldReader(name),
})
/**
 * The last fallback turns a missing value into 0, so these channels don't return null on their
 * own. Channels that exist only on some layer types check the type first.
 */
const numberReader = (field: keyof NodeChange) => (node: NodeRecord) =>
  (valueOrDefault(node as unknown as NodeChange, field) as number) ?? 0

/**
 * Finds the first visible solid paint, or -1. The index counts all paints in the list, because
 * keyframes refer to the position in the full list: a gradient, a hidden solid and a visible solid
 * give 2. A paint without `visible` counts as visible.
 */
const solidPaintIndex = (paints: readonly EnginePaint[] | undefined) =>
  (paints ?? []).findIndex(({ type, visible }) => type === 'SOLID' && visible !== false)

const paintChannel = (collection: 'fills' | 'strokes', list: 'fillPaints' | 'strokePaints'): ChannelSpec => ({
  rest(node) {
    // Index -1 reads undefined from the array, so a layer without a visible solid paint ends up
    // with null below.
    const solid = node[list]?.[solidPaintIndex(node[list])]
    // The defaults come first, so the paint's colour overrides them and only missing components
    // stay: a colour without `a` is opaque, and a paint without a colour is opaque black.
    return solid ? { r: 0, g: 0, b: 0, a: 1, ...solid.color } : null
  },
  field(node) {
    // The index comes from the paints as they are now. `rest` and `field` use the same search, so
    // the value and the track refer to the same paint.
    const index = solidPaintIndex(node[list])
    return index < 0 ? null : { type: 'INDEXED_ITEM', collection, index }
  },
})

/**
 * Finds the first layer or background blur, or -1. Unlike with paints, visibility isn't checked.
 */
const blurEffectIndex = ({ effects }: NodeRecord) =>
  (effects ?? []).findIndex(({ type }) => type === 'FOREGROUND_BLUR' || type === 'BACKGROUND_BLUR')

const hasStroke = ({ strokePaints }: NodeRecord) => (strokePaints?.length ?? 0) > 0
/**
 * Groups, vectors and boolean operations get no `width` and `height` channels, even if the node
 * has a size.
 */
const hasOwnSize = (node: NodeRecord) =>
  !isGroup(node) && node.type !== 'VECTOR' && node.type !== 'BOOLEAN_OPERATION'
/**
 * Wraps a reader so that it returns null for layers without auto layout. Grids count too, although
 * isAutoLayoutMode is not what lets them through.
 */
const ifAutoLayout = (rest: (node: NodeRecord) => number) => (node: NodeRecord) =>
  isAutoLayoutMode(node.stackMode) || node.stackMode === 'GRID' ? rest(node) : null
const ifEllipse = (rest: (node: NodeRecord) => number) => (node: NodeRecord) =>
  node.type === 'ELLIPSE' ? rest(node) : null

/**
 * The Record type requires a spec for every channel, so a new channel doesn't compile until it's
 * added here. Defaults inside the specs stand for values the node leaves out: an ellipse without
 * arc data runs from 0 to 360 degrees, an untrimmed stroke from 0 to 1. Right and bottom padding
 * fall back to the horizontal and vertical padding, so a horizontal padding of 16 alone gives 16
 * on both sides.
 */
const SPECS: Readonly<Record<Channel, ChannelSpec>> = {
  x: channelWithDefault('TRANSLATION_X', 0, { part: ['TRANSLATION_XY', 'x', 'POSITION'] }),
  y: channelWithDefault('TRANSLATION_Y', 0, { part: ['TRANSLATION_XY', 'y', 'POSITION'] }),
  rotate: channelWithDefault('ROTATION', 0, { turned: true }),
  skewX: channelWithDefault('MOTION_SHEAR', 0, { turned: true }),
  scaleX: channelWithDefault('SCALE_X', 1, { part: ['SCALE_XY', 'x', 'SCALE'] }),
  scaleY: channelWithDefault('SCALE_Y', 1, { part: ['SCALE_XY', 'y', 'SCALE'] }),
  opacity: layerChannel('OPACITY', ({ opacity = 1 }) => opacity),
  width: layerChannel('WIDTH', (node) => (hasOwnSize(node) ? (node.size?.x ?? 0) : null)),
  height: layerChannel('HEIGHT', (node) => (hasOwnSize(node) ? (node.size?.y ?? 0) : null)),
  cornerRadius: layerChannel('CORNER_RADIUS', numberReader('cornerRadius')),
  strokeWeight: layerChannel('STROKE_WEIGHT', numberReader('strokeWeight')),
  fill: paintChannel('fills', 'fillPaints'),
  stroke: paintChannel('strokes', 'strokePaints'),
  blur: {
    // The non-null assertions rely on the index check before them. A blur without a radius gives
    // 0, whereas a layer without a blur gives null.
    rest: (node) => (blurEffectIndex(node) < 0 ? null : (node.effects![blurEffectIndex(node)]!.radius ?? 0)),
    field: (node) =>
      blurEffectIndex(node) < 0
        ? null
        : { type: 'INDEXED_ITEM', collection: 'effects', index: blurEffectIndex(node), field: 'RADIUS' },
  },
  trimStart: layerChannel('PATH_TRIM_START', (node) =>
    hasStroke(node) ? (node.pathTrim?.value?.x ?? 0) : null,
  ),
  trimEnd: layerChannel('PATH_TRIM_END', (node) => (hasStroke(node) ? (node.pathTrim?.value?.y ?? 1) : null)),
  arcStart: layerChannel(
    'ARC_DATA_STARTING_ANGLE',
    ifEllipse(({ arcData }) => (arcData?.startingAngle ?? 0) * DEGREES),
  ),
  arcEnd: layerChannel(
    'ARC_DATA_ENDING_ANGLE',
    ifEllipse(({ arcData }) => (arcData?.endingAngle ?? 2 * Math.PI) * DEGREES),
  ),
  arcInnerRadius: layerChannel(
    'ARC_DATA_INNER_RADIUS',
    ifEllipse(({ arcData }) => arcData?.innerRadius ?? 0),
  ),
  starInnerRadius: layerChannel('STAR_INNER_SCALE', (node) =>
    node.type === 'STAR' ? numberReader('starInnerScale')(node) : null,
  ),
  pointCount: layerChannel('POLYGON_COUNT', (node) =>
    node.type === 'STAR' || node.type === 'REGULAR_POLYGON' ? numberReader('count')(node) : null,
  ),
  gap: layerChannel(
    'STACK_SPACING',
    ifAutoLayout(({ stackSpacing = 0 }) => stackSpacing),
  ),
  paddingLeft: layerChannel(
    'STACK_PADDING_LEFT',
    ifAutoLayout(({ stackHorizontalPadding = 0 }) => stackHorizontalPadding),
  ),
  paddingTop: layerChannel(
    'STACK_PADDING_TOP',
    ifAutoLayout(({ stackVerticalPadding = 0 }) => stackVerticalPadding),
  ),
  paddingRight: layerChannel(
    'STACK_PADDING_RIGHT',
    ifAutoLayout((node) => node.stackPaddingRight ?? node.stackHorizontalPadding ?? 0),
  ),
  paddingBottom: layerChannel(
    'STACK_PADDING_BOTTOM',
    ifAutoLayout((node) => node.stackPaddingBottom ?? node.stackVerticalPadding ?? 0),
  ),
}

/** The layer fields that must be read to find out which properties a layer has, and their values. */
export const CHANNEL_FIELDS = [
  ...['opacity', 'size', 'cornerRadius', 'strokeWeight', 'fillPaints', 'strokePaints', 'effects', 'pathTrim'],
  ...['arcData', 'starInnerScale', 'count', 'stackMode', 'stackSpacing', 'stackHorizontalPadding'],
  ...['stackVerticalPadding', 'stackPaddingRight', 'stackPaddingBottom', 'textData'],
]

/**
 * The node must have been read with CHANNEL_FIELDS and its type. A field that wasn't read looks
 * like one that isn't set: without `opacity` the result is 1, and without `stackMode` the `gap` is
 * null.
 */
export const valueWithoutAnimation = (node: NodeRecord, channel: Channel): ChannelValue | null =>
  SPECS[channel].rest(node)
/**
 * A field doesn't prove that the layer has the property: for `arcStart` a rectangle gets a field
 * here, but null from valueWithoutAnimation.
 */
export const keyframeFieldOf = (node: NodeRecord, channel: Channel): KeyframeField | null =>
  SPECS[channel].field(node)

/**
 * Checks whether a layer has a track that animates the given property together with its other axis. Returns the kind of
 * that track, or null. The track must be split before one axis can change alone.
 */
export function combinedTrackKind(tracks: readonly TimelineTrack[], channel: Channel) {
  // Channels without `part` leave both names undefined, so the result is null. With a SCALE_XY
  // track, `scaleX` and `scaleY` both give 'SCALE'.
  const [both, , kind] = SPECS[channel].part ?? []
  return kind && tracks.some(({ field }) => keyframeFieldKey(field) === both) ? kind : null
}

export function toKeyframeValue(channel: Channel, value: ChannelValue): KeyframeValue {
  if (typeof value !== 'number') return { type: 'COLOR', value }
  // Subtracting from 0 instead of negating keeps 0 from becoming -0. A script's `rotate` of 90 is
  // stored as -90.
  return { type: 'FLOAT', value: SPECS[channel].turned ? 0 - value : value }
}

/**
 * Returns a channel's keyframes in script units: seconds, clockwise degrees and a single axis. The
 * list is empty if nothing animates the channel.
 */
export function readScriptKeyframes(
  node: NodeRecord,
  tracks: readonly TimelineTrack[],
  channel: Channel,
): ScriptKeyframe[] {
  const { part, turned } = SPECS[channel]
  const field = keyframeFieldOf(node, channel)
  const find = (key: string) => tracks.find((track) => keyframeFieldKey(track.field) === key)
  // The channel's own track wins, and the combined track is used only if there is none. A null
  // field skips the first search, because there is no key to look for.
  const track = (field && find(keyframeFieldKey(field))) ?? (part && find(part[0]))
  // Takes this channel's axis out of combined values: for `y`, a keyframe at 500,000 µs with { x:
  // 40, y: 10 } becomes t = 0.5 and v = 10. Turned numbers get their sign back, and colours pass
  // through.
  return (track?.keyframes ?? []).map(({ timeUs, value, easing }) => ({
    t: timeUs / 1_000_000,
    ease: easing,
    v:
      value.type === 'VECTOR'
        ? value.value[part?.[1] ?? 'x']
        : value.type === 'FLOAT' && turned
          ? 0 - value.value
          : value.value,
  }))
}
