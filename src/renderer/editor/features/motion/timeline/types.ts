import type { KeyframeField } from '../../../../../shared/motion/fields.ts'
import type {
  AnimationClip,
  AudioClip,
  AudioTrack,
  TimelineLayer,
  TimelineModel,
} from '../../../../../shared/motion/model.ts'
import type { Retiming } from '../../../../../shared/motion/play.ts'
import type { TimelineTrack } from '../../../../../shared/motion/records.ts'
import type { Store } from '../../../controller/store.ts'
import type { TimeUnit } from '../../../timeline/times.ts'

/**
 * What the timeline shows and reports. It writes nothing itself: without an action its handle is missing. Drags report
 * live values, and a last one with `final`. Times are microseconds.
 */
export interface TimelineView {
  model: TimelineModel
  playhead: Store<{ timeUs: number }>
  /** The same a few times a second, for what takes longer to draw. */
  timeUs: number
  playing: boolean
  autoKeyframe: boolean
  unit: TimeUnit
  selectedKeyframes: ReadonlySet<string>
  /** Of the canvas. */
  selectedNodes: ReadonlySet<string>
  selectedSegments: ReadonlySet<string>
  selectedClip: string | null
  selectedAudio: string | null
  readOnly: boolean
  /** What a platform takes, where the design is a post. */
  limits?: { text: string; minUs?: number; maxUs?: number } | null
}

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
  /** Takes the live values of a drag back. */
  cancel(): void
  deleteTrack(layer: string, track: TimelineTrack): void
  selectLayer(layer: string, additive: boolean): void
  selectSegments(ids: readonly string[], layer: string, additive: boolean): void
  toggleKeyframe(layer: string, field: KeyframeField, keyframe: string | null): void
  combineTracks(layer: string, kind: 'POSITION' | 'SCALE', combine: boolean): void
  moveInstance(layer: string, offsetUs: number, final: boolean): void
  /** From where the layer was when the drag began. */
  retimeLayer(layer: string, change: Retiming, final: boolean): void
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
  /** Null until the sound is there. */
  audioLength(mediaHash: string): number | null
  audioPeaks(mediaHash: string): Float32Array | null
}

/** How times lie in the lanes. */
export interface Scale {
  pxPerUs: number
  x(timeUs: number): number
  time(x: number): number
}

export interface TimelineContext {
  view: TimelineView
  act: TimelineActions
  scale: Scale
  /** The one in the making while it is dragged. */
  durationUs: number
  selectedTrack: string | null
  setSelectedTrack(id: string | null): void
  collapsed: ReadonlySet<string>
  toggleLayer(layer: TimelineLayer): void
  /** On the grid; with Shift on whatever is near. */
  snap(timeUs: number, near: boolean, targets: () => Iterable<number>): number
}
