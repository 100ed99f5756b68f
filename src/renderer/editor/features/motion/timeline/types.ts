import type { KeyframeField } from '../../../../../shared/motion/keyframe-fields.ts'
import type { TimeChange } from '../../../../../shared/motion/keyframe-times.ts'
import type {
  AnimationClip,
  AudioClip,
  AudioTrack,
  TimelineLayer,
  TimelineModel,
} from '../../../../../shared/motion/timeline-model.ts'
import type { TimelineTrack } from '../../../../../shared/motion/timeline-records.ts'
import type { Store } from '../../../controller/store.ts'
import type { TimeUnit } from '../../../timeline/timeline-times.ts'

/** The data that the timeline shows. All times are in microseconds. */
export interface TimelineView {
  model: TimelineModel
  playhead: Store<{ timeUs: number }>
  /** The playhead's time, updated only about ten times per second. It's meant for content that takes longer to draw. */
  timeUs: number
  playing: boolean
  autoKeyframe: boolean
  unit: TimeUnit
  selectedKeyframes: ReadonlySet<string>
  /** Ids of the layers that are selected on the canvas. */
  selectedNodes: ReadonlySet<string>
  selectedSegments: ReadonlySet<string>
  selectedClip: string | null
  selectedAudio: string | null
  readOnly: boolean
  /** The video durations that a social media platform accepts, if the design is a post for it. */
  limits?: { text: string; minUs?: number; maxUs?: number } | null
}

/**
 * Called for the user's actions, because the timeline doesn't change the document itself. During a drag, a callback is
 * called for each new value, and again at the end with `final` set to true.
 */
export interface TimelineActions {
  seek(timeUs: number): void
  togglePlay(): void
  toggleAutoKeyframe(): void
  close(): void
  setUnit(unit: TimeUnit): void
  setTimeline(
    patch: Partial<Pick<TimelineModel, 'durationUs' | 'playback' | 'snappingFps'>>,
    final: boolean,
  ): void
  selectKeyframes(ids: readonly string[]): void
  moveKeyframes(edits: readonly { id: string; timeUs: number }[], final: boolean): void
  /** Reverts the changes of the current drag. */
  cancel(): void
  deleteTrack(layer: string, track: TimelineTrack): void
  selectLayer(layer: string, additive: boolean): void
  selectSegments(ids: readonly string[], layer: string, additive: boolean): void
  toggleKeyframe(layer: string, field: KeyframeField, keyframe: string | null): void
  combineTracks(layer: string, kind: 'POSITION' | 'SCALE', combine: boolean): void
  moveInstance(layer: string, offsetUs: number, final: boolean): void
  /** Moves or stretches all animations of a layer. `change` is relative to their state when the drag began. */
  retimeLayer(layer: string, change: TimeChange, final: boolean): void
  selectClip(id: string | null): void
  editClip(id: string, edit: Partial<Pick<AnimationClip, 'startUs' | 'durationUs'>>, final: boolean): void
  selectAudio(id: string | null): void
  editAudio(
    id: string,
    edit: Partial<Pick<AudioClip, 'offsetUs' | 'startUs' | 'durationUs'>>,
    final: boolean,
  ): void
  deleteAudio(ids: readonly string[]): void
  splitAudio(clip: AudioClip): void
  toggleAudioMute(clip: AudioClip): void
  toggleAudioRow(track: AudioTrack, mute: boolean): void
  dropAudio(files: readonly File[], timeUs: number): void
  /** Returns the duration of an audio file, or null until the file has loaded. */
  audioLength(mediaHash: string): number | null
  audioPeaks(mediaHash: string): Float32Array | null
}

/** Converts between times and horizontal positions in the timeline's rows. */
export interface TimeScale {
  pxPerUs: number
  x(timeUs: number): number
  time(x: number): number
}

export interface TimelineContext {
  view: TimelineView
  act: TimelineActions
  scale: TimeScale
  /** Duration of the timeline. While the user drags its end, this is the new duration. */
  durationUs: number
  selectedTrack: string | null
  setSelectedTrack(id: string | null): void
  collapsed: ReadonlySet<string>
  toggleLayer(layer: TimelineLayer): void
  /**
   * Snaps a time to the timeline's grid. If `near` is true, which means that Shift is pressed, the time snaps to a
   * nearby one from `targets` instead.
   */
  snap(timeUs: number, near: boolean, targets: () => Iterable<number>): number
}
