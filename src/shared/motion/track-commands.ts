import type { LayerKind } from '../document/layer-kinds.ts'
import { isObject } from '../json.ts'
import {
  type KeyframeField,
  type KeyframeValue,
  keyframeFieldKey,
  PLAYBACK_MODES,
  type Playback,
} from './keyframe-fields.ts'
import {
  type EasingOrVariable,
  type FindVariable,
  parseEasingOrVariable,
  parseKeyframeField,
  parseKeyframeValue,
  throwMotionInputError,
} from './parse-input.ts'
import { contentSizedLayerLabel } from './timeline-frame.ts'
import { MAX_DURATION_US, type TimelineKeyframe, type TimelineTrack } from './timeline-records.ts'

/**
 * Converts a layer's keyframe tracks for plugins and agents, with times in seconds, and converts their input to
 * commands. Everything is checked before the first command runs.
 */

export interface PluginKeyframe {
  id?: string
  /** Time in seconds from the start of the timeline. */
  timelinePosition: number
  value: KeyframeValue
  easing?: EasingOrVariable
}
export interface PluginTrack {
  keyframes: PluginKeyframe[]
}
export interface MotionCommand {
  name: string
  args: Record<string, unknown>
  label: string
}

const secondsToMicroseconds = (seconds: number) => Math.round(seconds * 1_000_000)

const easingOrVariableOf = ({ easing, easingVariable }: TimelineKeyframe): EasingOrVariable =>
  easingVariable ? { variable: easingVariable } : easing

export const trackToPlugin = (track: TimelineTrack): PluginTrack => ({
  keyframes: track.keyframes.map((one) => ({
    id: one.id,
    timelinePosition: one.timeUs / 1_000_000,
    value: one.value,
    easing: easingOrVariableOf(one),
  })),
})

/**
 * Returns an object with a layer's tracks, by the names of their fields. Tracks of paints and effects are grouped by
 * the index of the paint or effect. Tracks for a paint's opacity and other parts are left out, because plugins have no
 * names for them.
 */
export function tracksToPlugin(tracks: readonly TimelineTrack[]): Record<string, unknown> {
  const set: Record<string, unknown> = {}
  const inner = (holder: Record<string, unknown>, name: string | number) => {
    holder[name] ??= {}
    return holder[name] as Record<string, unknown>
  }
  for (const track of tracks) {
    const { field } = track
    if (field.type === 'PROPERTY') set[field.name] = trackToPlugin(track)
    else if (field.collection !== 'effects') {
      if (isAvailableToPlugins(field)) inner(set, field.collection)[field.index] = trackToPlugin(track)
    } else if (field.field) inner(inner(set, 'effects'), field.index)[field.field] = trackToPlugin(track)
  }
  return set
}

const isAvailableToPlugins = (field: KeyframeField) =>
  field.type === 'PROPERTY' ||
  field.collection === 'effects' ||
  (!field.opacity && field.propertyId === undefined)

export function parseKeyframes(
  findVariable: FindVariable,
  field: KeyframeField,
  list: unknown,
  inputPath: string,
): PluginKeyframe[] {
  if (!Array.isArray(list))
    throwMotionInputError(`${inputPath}.keyframes: an array of {timelinePosition (s), value, easing?}`)
  return list.map((given: Partial<Record<string, unknown>> | null, i) => {
    const { id, timelinePosition, value, easing } = given ?? {}
    const place = `${inputPath}.keyframes[${i}]`
    if (typeof timelinePosition !== 'number' || !Number.isFinite(timelinePosition) || timelinePosition < 0)
      throwMotionInputError(`${place}.timelinePosition: seconds, 0 or more`)
    return {
      ...(typeof id === 'string' && { id }),
      timelinePosition,
      value: parseKeyframeValue(field, value, `${place}.value`),
      ...(easing != null && { easing: parseEasingOrVariable(findVariable, easing, `${place}.easing`) }),
    }
  })
}

/**
 * For each field, the fields that can't have a track at the same time. x and y have either separate tracks or a common
 * one.
 */
const INCOMPATIBLE_FIELDS: Readonly<Record<string, readonly string[]>> = {
  TRANSLATION_XY: ['TRANSLATION_X', 'TRANSLATION_Y'],
  TRANSLATION_X: ['TRANSLATION_XY'],
  TRANSLATION_Y: ['TRANSLATION_XY'],
  SCALE_XY: ['SCALE_X', 'SCALE_Y'],
  SCALE_X: ['SCALE_XY'],
  SCALE_Y: ['SCALE_XY'],
}

/**
 * Throws if a layer can't have a track for this field. `existingFieldKeys` contains the keys of the fields that already
 * have one.
 */
export function assertTrackAllowed(
  kind: LayerKind,
  existingFieldKeys: ReadonlySet<string>,
  field: KeyframeField,
): void {
  if (field.type !== 'PROPERTY') return
  const sized = field.name === 'WIDTH' || field.name === 'HEIGHT' ? contentSizedLayerLabel(kind) : null
  if (sized) throwMotionInputError(`${field.name} can't be animated on a ${sized}`)
  const other = INCOMPATIBLE_FIELDS[field.name]?.find((name) => existingFieldKeys.has(name))
  if (other)
    throwMotionInputError(
      `keyframe tracks must be either combined or separated: the layer has a ${other} track — remove it first, or write ${other}`,
    )
}

const fieldKeysOf = (tracks: readonly TimelineTrack[]) =>
  new Set(tracks.map(({ field }) => keyframeFieldKey(field)))

/** The data of a layer that is needed to change its tracks. */
export interface AnimatedLayer {
  node: string
  kind: LayerKind
  tracks: readonly TimelineTrack[]
}

/**
 * Returns the commands that write keyframes to a layer's track. With `keepExisting`, the track's other keyframes are
 * kept, otherwise they are removed.
 */
export function createTrackCommands(
  layer: AnimatedLayer,
  field: KeyframeField,
  newKeyframes: readonly PluginKeyframe[],
  keepExisting = false,
): MotionCommand[] {
  assertTrackAllowed(layer.kind, fieldKeysOf(layer.tracks), field)
  return createKeyframeCommands(layer, field, newKeyframes, keepExisting)
}

function createKeyframeCommands(
  { node, tracks }: AnimatedLayer,
  field: KeyframeField,
  newKeyframes: readonly PluginKeyframe[],
  keepExisting: boolean,
): MotionCommand[] {
  const current = tracks.find((track) => keyframeFieldKey(track.field) === keyframeFieldKey(field))
  if (!newKeyframes.length)
    return current && !keepExisting ? [{ ...createDeleteTracksCommand(node, [field]) }] : []
  const known = new Set(current?.keyframes.map(({ id }) => id))
  const kept = newKeyframes.filter(({ id }) => id !== undefined && known.has(id))
  const keptIds = new Set(kept.map(({ id }) => id))
  const gone = keepExisting ? [] : [...known].filter((id) => !keptIds.has(id))
  const content = ({ timelinePosition, value, easing }: PluginKeyframe) => ({
    timeUs: secondsToMicroseconds(timelinePosition),
    value,
    ...(easing && { easing }),
  })
  const edits = kept.map((one) => ({ id: one.id, ...content(one) }))
  const commands: MotionCommand[] = []
  if (gone.length)
    commands.push({ name: 'MOTION_DELETE_KEYFRAMES', args: { ids: gone }, label: 'Delete keyframes' })
  if (edits.length) commands.push({ name: 'MOTION_SET_KEYFRAMES', args: { edits }, label: 'Edit keyframe' })
  for (const one of newKeyframes)
    if (!keptIds.has(one.id) || one.id === undefined)
      commands.push({
        name: 'MOTION_ADD_KEYFRAME',
        args: { nodes: [node], field, ...content(one) },
        label: 'Add keyframe',
      })
  return commands
}

const createDeleteTracksCommand = (node: string, fields: KeyframeField[]): MotionCommand => ({
  name: 'MOTION_DELETE_TRACKS',
  args: { node, fields },
  label: 'Delete animation',
})

export interface NewTrack {
  field: KeyframeField
  keyframes: PluginKeyframe[]
}

export function parseTracks(findVariable: FindVariable, input: unknown): NewTrack[] {
  const at = 'manualKeyframeTracks'
  if (!isObject(input))
    throwMotionInputError(
      `${at}: an object {OPACITY: {keyframes}, fills: {0: {keyframes}}, effects: {0: {RADIUS: {keyframes}}} …}`,
    )
  const found: NewTrack[] = []
  const take = (field: unknown, track: unknown, place: string) => {
    if (track == null) return
    const parsed = parseKeyframeField(field, place)
    const { keyframes } = track as { keyframes?: unknown }
    found.push({ field: parsed, keyframes: parseKeyframes(findVariable, parsed, keyframes, place) })
  }
  for (const [name, member] of Object.entries(input)) {
    if (name !== 'fills' && name !== 'strokes' && name !== 'effects') {
      take(name, member, `${at}.${name}`)
      continue
    }
    for (const [index, track] of Object.entries(member ?? {})) {
      const item = { type: 'INDEXED_ITEM', collection: name, index: Number(index) }
      const place = `${at}.${name}[${index}]`
      if (name !== 'effects') take(item, track, place)
      else
        for (const [field, one] of Object.entries(track ?? {}))
          take({ ...item, field }, one, `${place}.${field}`)
    }
  }
  return found
}

/** Returns the commands that replace a layer's tracks. Tracks that plugins can't express are kept. */
export function createReplaceTracksCommands(
  layer: AnimatedLayer,
  newTracks: readonly NewTrack[],
): MotionCommand[] {
  const keys = new Set(newTracks.map(({ field }) => keyframeFieldKey(field)))
  const gone = layer.tracks.filter(
    ({ field }) => !keys.has(keyframeFieldKey(field)) && isAvailableToPlugins(field),
  )
  const present = fieldKeysOf(layer.tracks.filter((track) => !gone.includes(track)))
  for (const { field, keyframes } of newTracks) {
    assertTrackAllowed(layer.kind, present, field)
    if (keyframes.length) present.add(keyframeFieldKey(field))
    else present.delete(keyframeFieldKey(field))
  }
  return [
    ...(gone.length
      ? [
          createDeleteTracksCommand(
            layer.node,
            gone.map(({ field }) => field),
          ),
        ]
      : []),
    ...newTracks.flatMap(({ field, keyframes }) => createKeyframeCommands(layer, field, keyframes, false)),
  ]
}

/**
 * Checks the new settings of a timeline. Returns the arguments for the command that applies them. `duration` is in
 * seconds.
 */
export function parseTimelineChange({
  duration,
  playback,
  fps,
}: {
  duration?: unknown
  playback?: unknown
  fps?: unknown
}) {
  const within = (value: unknown, low: number, high: number): value is number =>
    typeof value === 'number' && value >= low && value <= high
  if (duration !== undefined && (!within(duration, 0, MAX_DURATION_US / 1_000_000) || duration === 0))
    throwMotionInputError('duration: seconds, more than 0 and at most 600')
  if (playback !== undefined && !PLAYBACK_MODES.includes(playback as Playback))
    throwMotionInputError('playback: LOOP, ONCE or PING_PONG')
  if (fps !== undefined && !within(fps, 1, 1000))
    throwMotionInputError('fps: the snapping rate, 1–1000 frames per second')
  return {
    ...(duration !== undefined && { durationUs: Math.max(1, secondsToMicroseconds(duration as number)) }),
    ...(playback !== undefined && { playback: playback as Playback }),
    ...(fps !== undefined && { snappingFps: fps as number }),
  }
}
