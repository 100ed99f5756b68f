import { guidKey } from '../schema/guid.ts'
import type { NodeChange, StyleIdForAnimation } from '../schema/index.ts'
import { boundVariable } from '../variables/records.ts'
import { type Easing, easingFromData } from './easing.ts'
import type { Playback } from './fields.ts'
import type { PropValue } from './preset-tracks.ts'
import { PRESET_DURATION_US, PRESET_EASING, presetDef, templateProps } from './presets.ts'
import type { TimelineTrack } from './records.ts'

/** A design's motion as panels, plugins and agents read it. */

export interface AnimationClip {
  id: string
  preset: string
  name: string
  props: Record<string, PropValue>
  /** The binding that made it, and its style. */
  style?: { id: string; key: string }
  disabled: boolean
  startUs: number
  durationUs: number
  easing: Easing
  /** Ids of the variables that its timing follows. */
  variables?: { delay?: string; duration?: string; easing?: string }
}
export interface TimelineLayer {
  node: string
  name: string
  /** Its type, for the glyph. */
  icon: string
  /** 0 for what lies in the design itself. */
  depth: number
  tracks: TimelineTrack[]
  clips: AnimationClip[]
  /** Of an instance of an animated component. */
  instance?: { offsetUs: number; durationUs: number }
}
export interface AudioClip {
  id: string
  name: string
  mediaHash: string
  trackId: string
  /** On the timeline. */
  offsetUs: number
  /** In the sound. */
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

/** An ANIMATION_PRESET_INSTANCE record; `bindings` are its layer's `styleIdsForAnimation`. */
export function clipOf(record: NodeChange, bindings: readonly StyleIdForAnimation[] = []): AnimationClip {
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
  const style = bindings.find(({ id }) => id && guidKey(id) === binding)?.animationStyleId
  const bound = record.parameterConsumptionMap?.entries?.find((one) => one.variableField === 'EASING_DATA')
  const variables = Object.entries({
    delay: boundVariable(record.timelineOffsetVar),
    duration: boundVariable(record.timelineDurationVar),
    easing: boundVariable(bound?.variableData),
  }).filter(([, id]) => id)
  return {
    id: record.guid ? guidKey(record.guid) : '',
    preset,
    name: record.name ?? presetDef(preset)?.name ?? preset,
    props: templateProps(preset, assignments),
    ...(binding && {
      style: { id: binding, key: style?.guid ? guidKey(style.guid) : (style?.assetRef?.key ?? '') },
    }),
    disabled: record.visible === false,
    startUs: Number(record.timelineOffset ?? 0n),
    durationUs: Math.max(1, Number(record.timelineDuration ?? PRESET_DURATION_US)),
    easing: record.easingData ? easingFromData(record.easingData) : PRESET_EASING,
    ...(variables.length > 0 && { variables: Object.fromEntries(variables) }),
  }
}

/** From the first to the last thing that happens on a layer; null where nothing does. */
export function layerExtent({ tracks, clips }: Pick<TimelineLayer, 'tracks' | 'clips'>) {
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
