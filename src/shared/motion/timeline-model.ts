import { guidKey } from '../schema/guid.ts'
import type { NodeChange, StyleIdForAnimation } from '../schema/index.ts'
import { variableIdOfBinding } from '../variables/records.ts'
import { type Easing, easingFromData } from './easing.ts'
import type { Playback } from './keyframe-fields.ts'
import type { PresetPropValue } from './preset-tracks.ts'
import { DEFAULT_PRESET_DURATION_US, DEFAULT_PRESET_EASING, findPreset, readPresetProps } from './presets.ts'
import type { TimelineTrack } from './timeline-records.ts'

/** The timeline of a top-level frame with all its animations, as panels, plugins and agents read it. */

export interface AnimationClip {
  id: string
  preset: string
  name: string
  props: Record<string, PresetPropValue>
  /** If the clip was added by an animation style: the style's key, and an id that all clips added with it share. */
  style?: { id: string; key: string }
  disabled: boolean
  startUs: number
  durationUs: number
  easing: Easing
  /** Ids of the variables to which delay, duration and easing are bound. */
  variables?: { delay?: string; duration?: string; easing?: string }
}
export interface TimelineLayer {
  node: string
  name: string
  /** Type of the layer, which determines its icon. */
  icon: string
  /** Number of layers between this one and the top-level frame. */
  depth: number
  tracks: TimelineTrack[]
  clips: AnimationClip[]
  /** Only for an instance of an animated component: when it plays, and for how long. */
  instance?: { offsetUs: number; durationUs: number }
}
export interface AudioClip {
  id: string
  name: string
  mediaHash: string
  trackId: string
  /** Start on the timeline. */
  offsetUs: number
  /** Start within the sound file. */
  startUs: number
  durationUs: number
  volume: number
  mute: boolean
}
export interface AudioTrack {
  id: string
  name: string
  mute: boolean
  gain: number
}
export interface TimelineModel {
  root: string
  rootName: string
  timelineId: string
  durationUs: number
  playback: Playback
  snappingFps: number
  layers: TimelineLayer[]
  audio: AudioClip[]
  audioTracks: AudioTrack[]
}

/** Reads a clip from its record. `styleBindings` are the `styleIdsForAnimation` of the clip's layer. */
export function readAnimationClip(
  record: NodeChange,
  styleBindings: readonly StyleIdForAnimation[] = [],
): AnimationClip {
  const preset = record.backingAnimationPresetId?.assetRef?.key ?? ''
  const assignments = record.componentPropAssignments?.map(({ defID, value }) => ({
    defID: defID && guidKey(defID),
    value: value && {
      floatValue: value.floatValue,
      boolValue: value.boolValue,
      textValue: value.textValue && { characters: value.textValue.characters },
    },
  }))
  const binding = record.animationStyleBindingId && guidKey(record.animationStyleBindingId)
  const style = styleBindings.find(({ id }) => id && guidKey(id) === binding)?.animationStyleId
  const bound = record.parameterConsumptionMap?.entries?.find((one) => one.variableField === 'EASING_DATA')
  const variables = Object.entries({
    delay: variableIdOfBinding(record.timelineOffsetVar),
    duration: variableIdOfBinding(record.timelineDurationVar),
    easing: variableIdOfBinding(bound?.variableData),
  }).filter(([, id]) => id)
  return {
    id: record.guid ? guidKey(record.guid) : '',
    preset,
    name: record.name ?? findPreset(preset)?.name ?? preset,
    props: readPresetProps(preset, assignments),
    ...(binding && {
      style: { id: binding, key: style?.guid ? guidKey(style.guid) : (style?.assetRef?.key ?? '') },
    }),
    disabled: record.visible === false,
    startUs: Number(record.timelineOffset ?? 0n),
    durationUs: Math.max(1, Number(record.timelineDuration ?? DEFAULT_PRESET_DURATION_US)),
    easing: record.easingData ? easingFromData(record.easingData) : DEFAULT_PRESET_EASING,
    ...(variables.length > 0 && { variables: Object.fromEntries(variables) }),
  }
}

/** Returns the time from a layer's first keyframe or clip to the end of its last. Returns null if it isn't animated. */
export function animationTimeRange({ tracks, clips }: Pick<TimelineLayer, 'tracks' | 'clips'>) {
  const times = [
    ...tracks.flatMap((track) => track.keyframes.map(({ timeUs }) => timeUs)),
    ...clips.flatMap(({ startUs, durationUs }) => [startUs, startUs + durationUs]),
  ]
  if (!times.length) return null
  const [startUs, endUs] = times.reduce(
    ([low, high], time) => [Math.min(low, time), Math.max(high, time)],
    [times[0]!, times[0]!],
  )
  return { startUs, endUs }
}
