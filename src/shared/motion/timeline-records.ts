import { guidKey } from '../schema/guid.ts'
import type {
  FrameRate,
  GUID,
  KeyframeValueData,
  NodeChange,
  NodeContentsKeyframeBindingLocation,
  TrackLoopMode,
  VariableField,
} from '../schema/index.ts'
import { variableIdOfBinding } from '../variables/records.ts'
import { DEFAULT_KEYFRAME_EASING, type Easing, easingFromData } from './easing.ts'
import {
  EFFECT_KEYFRAME_FIELDS,
  KEYFRAME_FIELDS,
  type KeyframeField,
  type KeyframeValue,
  keyframeFieldKey,
  keyframeFieldSpecOf,
  keyframeValueTypeOf,
  type Playback,
} from './keyframe-fields.ts'
import type { TrackKeyframe, XY } from './track-value.ts'

/** Reads animated fields, values and keyframes from a document's records, and converts them back. */

const FIELD_NAMES_BY_STORED_NAME = new Map(
  Object.entries(KEYFRAME_FIELDS).map(([name, spec]) => [spec.document, name]),
)
const COLLECTION_NAMES = { FILL_PAINTS: 'fills', STROKE_PAINTS: 'strokes', EFFECTS: 'effects' } as const

/** Returns the field that a track animates. Returns null for sounds and properties that can't be animated. */
export function readKeyframeField(
  location: NodeContentsKeyframeBindingLocation | undefined,
): KeyframeField | null {
  if (!location) return null
  const { topLevelField = 'NODE_FIELD', parameterFieldValue: property, index = 0 } = location
  if (topLevelField === 'AUDIO_FILLS') return null
  if (topLevelField === 'NODE_FIELD') {
    const name = property && FIELD_NAMES_BY_STORED_NAME.get(property)
    return name ? { type: 'PROPERTY', name } : null
  }
  const item = { type: 'INDEXED_ITEM', collection: COLLECTION_NAMES[topLevelField], index } as const
  if (item.collection === 'effects') {
    const field = location.effectParametrizedFieldValue
    return field && EFFECT_KEYFRAME_FIELDS.includes(field) ? { ...item, field } : item
  }
  if (property === 'OPACITY') return { ...item, opacity: true }
  return property && property !== 'MISSING' ? { ...item, propertyId: property } : item
}

export function keyframeFieldToLocation(field: KeyframeField): NodeContentsKeyframeBindingLocation {
  if (field.type === 'PROPERTY')
    return { topLevelField: 'NODE_FIELD', parameterFieldValue: keyframeFieldSpecOf(field)!.document }
  const { index } = field
  if (field.collection === 'effects')
    return {
      topLevelField: 'EFFECTS',
      index,
      effectParametrizedFieldValue: EFFECT_KEYFRAME_FIELDS.find((name) => name === field.field),
    }
  const property = field.opacity ? 'OPACITY' : (field.propertyId as VariableField | undefined)
  return {
    topLevelField: field.collection === 'fills' ? 'FILL_PAINTS' : 'STROKE_PAINTS',
    index,
    ...(property && { parameterFieldValue: property }),
  }
}

const RADIANS_PER_DEGREE = Math.PI / 180

function storedValueFormatOf(field: KeyframeField) {
  if (field.type === 'PROPERTY') return keyframeFieldSpecOf(field)?.stored
  return field.collection !== 'effects' && field.opacity ? 'percent' : undefined
}

/**
 * Reads a keyframe's value. Returns null if it has the wrong type for the field. Such a value is kept in the document,
 * but not played.
 */
export function readKeyframeValue(
  field: KeyframeField,
  data: KeyframeValueData | undefined,
): KeyframeValue | null {
  const wanted = keyframeValueTypeOf(field)
  const { floatValue, vectorValue, colorValue } = data?.value ?? {}
  if (wanted === 'COLOR') {
    if (!colorValue) return null
    const { r, g, b, a = 1 } = colorValue
    return { type: 'COLOR', value: { r, g, b, a } }
  }
  if (wanted === 'VECTOR' && vectorValue)
    return { type: 'VECTOR', value: { x: vectorValue.x, y: vectorValue.y } }
  if (floatValue === undefined) return null
  const stored = storedValueFormatOf(field)
  if (stored === 'percent') return { type: 'FLOAT', value: floatValue / 100 }
  if (stored !== 'radians') return { type: 'FLOAT', value: floatValue }
  // rounds the angle, because documents store 32-bit numbers and 90 degrees would be read as 90.0000025
  return { type: 'FLOAT', value: Math.round((-floatValue / RADIANS_PER_DEGREE) * 1e5) / 1e5 + 0 }
}

export function keyframeValueToData(field: KeyframeField, value: KeyframeValue): KeyframeValueData {
  if (value.type === 'COLOR') return { valueType: 'COLOR', value: { colorValue: value.value } }
  if (value.type === 'VECTOR') return { valueType: 'VECTOR', value: { vectorValue: value.value } }
  const stored = storedValueFormatOf(field)
  const factor = stored === 'percent' ? 100 : stored === 'radians' ? -RADIANS_PER_DEGREE : 1
  return { valueType: 'FLOAT', value: { floatValue: value.value * factor + 0 } }
}

export interface TimelineKeyframe extends TrackKeyframe {
  id: string
  easing: Easing
  easingVariable?: string
}
export interface TimelineTrack {
  id: string
  field: KeyframeField
  label: string
  /** Sorted by time. */
  keyframes: TimelineKeyframe[]
  /** What happens after the last keyframe. Without it, the last value stays. */
  loop?: TrackLoopMode
}

const guidText = (guid: GUID | undefined) => (guid ? guidKey(guid) : '')

function readPathHandles({ motionPathBezierHandles: handles }: NodeChange): TrackKeyframe['pathHandles'] {
  if (!handles) return undefined
  const { p1x = 0, p1y = 0, p2x = 0, p2y = 0 } = handles
  const [into, out]: XY[] = [
    [p1x, p1y],
    [p2x, p2y],
  ]
  const found = { ...((p1x || p1y) && { in: into }), ...((p2x || p2y) && { out }) }
  return found.in || found.out ? found : undefined
}

/** Reads a keyframe from its record. Returns null if its value has the wrong type for the field. */
export function readKeyframe(field: KeyframeField, record: NodeChange): TimelineKeyframe | null {
  const value = readKeyframeValue(field, record.keyframeValue)
  if (!value) return null
  const bound = record.parameterConsumptionMap?.entries?.find((one) => one.variableField === 'EASING_DATA')
  const variable = variableIdOfBinding(bound?.variableData)
  const handles = readPathHandles(record)
  return {
    id: guidText(record.guid),
    timeUs: Number(record.keyframeTimeUs ?? 0n),
    value,
    easing: record.easingData ? easingFromData(record.easingData) : DEFAULT_KEYFRAME_EASING,
    ...(variable && { easingVariable: variable }),
    ...(handles && { pathHandles: handles }),
  }
}

/** Reads a track from its record and those of its keyframes. */
export function readTrack(record: NodeChange, keyframes: readonly NodeChange[]): TimelineTrack | null {
  const field = readKeyframeField(record.keyframeBindingLocation)
  const loop = record.trackLoopMode
  if (!field) return null
  return {
    id: guidText(record.guid),
    field,
    label: keyframeFieldLabel(field),
    ...(loop && loop !== 'NONE' && { loop }),
    keyframes: keyframes.flatMap((one) => readKeyframe(field, one) ?? []).sort((a, b) => a.timeUs - b.timeUs),
  }
}

/**
 * Merges tracks for the same field. There are several if two users add the first keyframe of a field at the same time.
 * If both have a keyframe at the same position, the first track's is used.
 */
export function mergeTracksByField(tracks: readonly TimelineTrack[]): TimelineTrack[] {
  const joined = new Map<string, TimelineTrack>()
  for (const track of tracks) {
    const key = keyframeFieldKey(track.field)
    const first = joined.get(key)
    if (!first) {
      joined.set(key, track)
      continue
    }
    const times = new Set(first.keyframes.map(({ timeUs }) => timeUs))
    const others = track.keyframes.filter(({ timeUs }) => !times.has(timeUs))
    const keyframes = [...first.keyframes, ...others].sort((a, b) => a.timeUs - b.timeUs)
    joined.set(key, { ...first, keyframes })
  }
  return [...joined.values()]
}

const ITEM_LABELS = { fills: 'Fill', strokes: 'Stroke', effects: 'Effect' } as const

export function keyframeFieldLabel(field: KeyframeField): string {
  return field.type === 'PROPERTY'
    ? (keyframeFieldSpecOf(field)?.label ?? keyframeFieldKey(field))
    : ITEM_LABELS[field.collection]
}

// ---------------------------------------------------------------- the timeline itself

export interface Timeline {
  durationUs: number
  playback: Playback
  snappingFps: number
  /** Whether playback shows only frames at the rate `snappingFps`. */
  quantized: boolean
}
const DEFAULT_DURATION_US = 5_000_000
export const MAX_DURATION_US = 600_000_000

/** Reads the timeline of a top-level frame. Missing settings get default values. */
export function readTimeline(topLevelFrame: NodeChange): Timeline {
  const data = topLevelFrame.timelineDefinitions?.entries?.[0]?.data
  const { numerator = 60, denominator = 1 } = data?.keyframeSnappingFps ?? {}
  const rate = numerator / denominator
  return {
    durationUs: Math.max(1, Number(data?.durationUs ?? DEFAULT_DURATION_US)),
    playback: data?.playbackStyle ?? 'LOOP',
    snappingFps: Number.isFinite(rate) && rate > 0 ? rate : 60,
    quantized: data?.quantizePlayback ?? false,
  }
}

/** Converts a frame rate to a fraction. Film rates such as 29.97 have the denominator 1001. */
export function frameRateToFraction(fps: number): FrameRate {
  const whole = Math.round(fps)
  if (Math.abs(fps - whole) < 1e-6) return { numerator: whole, denominator: 1 }
  if (Math.abs(fps - (whole * 1000) / 1001) < 0.005) return { numerator: whole * 1000, denominator: 1001 }
  return { numerator: Math.round(fps * 1000), denominator: 1000 }
}
