/*
 * Turns a timeline model into the flat list of rows that the panel shows, and answers questions
 * about single tracks: which keyframe is at or next to a time, and how a value is written as text.
 * The functions keep no state and don't change their input, so the caller passes in the collapsed
 * layers and the time on each call.
 */
import { type KeyframeValue, keyframeFieldSpecOf } from '../../../shared/motion/keyframe-fields.ts'
import type {
  AnimationClip,
  AudioClip,
  AudioTrack,
  TimelineLayer,
  TimelineModel,
} from '../../../shared/motion/timeline-model.ts'
import type { TimelineKeyframe, TimelineTrack } from '../../../shared/motion/timeline-records.ts'
import { frameDurationUs } from './timeline-times.ts'

/** A row of the timeline panel: a layer, one of its animations, one of its keyframe tracks, or an audio track. */
export type TimelineRow =
  | { kind: 'layer'; layer: TimelineLayer }
  | { kind: 'clip'; layer: TimelineLayer; clip: AnimationClip }
  | { kind: 'track'; layer: TimelineLayer; track: TimelineTrack }
  | { kind: 'audio'; track: AudioTrack; clips: AudioClip[] }

export const isExpandable = ({ tracks, instance }: TimelineLayer): boolean => tracks.length > 0 && !instance

export function createTimelineRows(
  model: TimelineModel,
  collapsedLayerIds: ReadonlySet<string>,
): TimelineRow[] {
  return [
    ...model.layers.flatMap((layer): TimelineRow[] => {
      // An id in the set has an effect only if the layer is expandable. A layer without tracks, or
      // one with `instance` set, therefore keeps its clip rows even if its id is still in the set.
      const open = !(isExpandable(layer) && collapsedLayerIds.has(layer.node))
      return [
        { kind: 'layer', layer },
        ...(open ? layer.clips.map((clip): TimelineRow => ({ kind: 'clip', layer, clip })) : []),
        ...(open ? layer.tracks.map((track): TimelineRow => ({ kind: 'track', layer, track })) : []),
      ]
    }),
    ...model.audioTracks.map(
      (track): TimelineRow => ({
        kind: 'audio',
        track,
        clips: model.audio.filter(({ trackId }) => trackId === track.id),
      }),
    ),
  ]
}

/** Returns the keyframe at the playhead, with a tolerance of half a frame. */
export const keyframeAtPlayhead = (
  { keyframes }: TimelineTrack,
  timeUs: number,
  frameRate: number,
): TimelineKeyframe | undefined =>
  keyframes.find((one) => Math.abs(one.timeUs - timeUs) <= frameDurationUs(frameRate) / 2)

/** Returns the time of the next keyframe in a direction, or null if there is none. */
export function nextKeyframeTime(
  { keyframes }: TimelineTrack,
  timeUs: number,
  direction: -1 | 1,
): number | null {
  // The sign of the direction lets one comparison serve both ways. It is strict, so repeated jumps
  // move on instead of staying at the same keyframe.
  const times = keyframes.map((one) => one.timeUs).filter((time) => (time - timeUs) * direction > 0)
  // Picks the closest time without relying on the order of the keyframes. The length is checked
  // first because `reduce` without a start value throws on an empty array.
  return times.length ? times.reduce((a, b) => ((b - a) * direction < 0 ? b : a)) : null
}

const tenths = (value: number) => String(Math.round(value * 10) / 10 + 0)
const percent = (value: number) => `${Math.round(value * 100) + 0}%`
/**
 * Channels are clamped to 0–1 first, so that each one gives exactly two hex digits.
 */
const hex = (channel: number) =>
  Math.round(Math.min(1, Math.max(0, channel)) * 255)
    .toString(16)
    .padStart(2, '0')

function isPercentTrack({ field }: Pick<TimelineTrack, 'field'>): boolean {
  // Fields of other types, such as an item of the fills, are percentages only if they stand for
  // the item's opacity.
  if (field.type !== 'PROPERTY') return field.opacity === true
  const shares = ['OPACITY', 'PATH_TRIM_START', 'PATH_TRIM_END']
  return shares.includes(field.name) || field.name.startsWith('SCALE')
}

export function formatTrackValue(track: Pick<TimelineTrack, 'field'>, value: KeyframeValue | null): string {
  if (!value) return ''
  if (value.type === 'COLOR') return [value.value.r, value.value.g, value.value.b].map(hex).join('')
  const write = isPercentTrack(track) ? percent : tenths
  if (value.type === 'VECTOR') return `${write(value.value.x)}, ${write(value.value.y)}`
  // The degree sign is only added, without converting the number: 12.34 becomes "12.3°", so the
  // value must already be in degrees here, whatever `stored` says.
  return `${write(value.value)}${keyframeFieldSpecOf(track.field)?.stored === 'radians' ? '°' : ''}`
}
