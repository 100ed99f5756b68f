import type { PrototypeAction, VideoPlayback } from '../../src/shared/schema/index.ts'
import type { Layer, Vector } from '../layer.ts'
import { imageHashToHex } from '../look/images.ts'
import { performActions } from './actions.ts'
import { interactionsOf } from './hit-testing.ts'
import { interactiveLayersOf, mediaFillOf } from './interactive-layers.ts'
import type { PrototypeRun } from './run.ts'
import { type MediaState, screenStateOf } from './run-state.ts'
import type { MediaReport, PresentMedia } from './types.ts'
import type { VisibleScreen } from './visible-designs.ts'

/** A video's playback state as last reported by the web page, and the jump that the page has yet to perform. */
interface PlaybackState {
  duration: number
  ended: boolean
  /** Time in seconds to jump to. Null once the page has reported the jump as done. */
  seek: number | null
  /** The last reported time. Null until the first report after a start or a jump. */
  last: number | null
}

/** Height of a video's control bar in CSS pixels. */
export const CONTROLS_HEIGHT = 32

const BEFORE_START = -1

/**
 * Controls the videos and animated images of a running prototype. The web page plays them; this class decides which
 * ones play, and from what time.
 */
export class MediaPlayback {
  readonly #live = new Map<string, PlaybackState>()
  /** The video whose timeline is being dragged. */
  #scrubbed: string | null = null

  constructor(readonly run: PrototypeRun) {}

  get #layers(): { layer: Layer; design: string }[] {
    const { visibleScreens, sceneTransition } = this.run
    const leaving = sceneTransition.transition?.closingOverlay
    // an overlay that is closing keeps playing until it is gone
    return [...visibleScreens, ...(leaving ? [leaving] : [])].flatMap(({ id, node }) =>
      interactiveLayersOf(node).media.map((layer) => ({ layer, design: id })),
    )
  }

  /**
   * Returns a screen's layers with videos or animated images. Two layers that are equal in the document can still show
   * different frames, so they can't be painted from the same recording.
   */
  mediaLayersOf({ node }: VisibleScreen): Iterable<Layer> {
    return interactiveLayersOf(node).media
  }

  get presentedMedia(): PresentMedia[] {
    return this.#layers.flatMap(({ layer, design }) => {
      const paint = mediaFillOf(layer)!
      const gif = paint.type !== 'VIDEO'
      const hash = imageHashToHex(gif ? paint.animatedImage?.hash : paint.video?.hash)
      if (!hash) return []
      const { playing, muted } = this.#stateOf(layer, design)
      const { seek, ended } = this.#playbackStateOf(layer)
      // browsers can only loop a whole video; a trimmed one is restarted by a jump to its beginning
      const loop = gif || (!!playbackOf(layer).mediaLoop && !isTrimmed(layer))
      return [
        { id: layer.id, hash, gif, playing, loop, muted, seek, seekSerial: this.#jumpCountOf(layer), ended },
      ]
    })
  }

  #stateOf(layer: Layer, design: string): MediaState {
    const { media } = screenStateOf(this.run.state, design)
    const known = media[layer.id]
    if (known) return known
    const { autoplay = false, muted = false } = playbackOf(layer)
    const isVideo = mediaFillOf(layer)?.type === 'VIDEO'
    const state = { time: trimStartOf(layer), playing: !isVideo || autoplay, muted }
    media[layer.id] = state
    // the web page may still show the time at which an earlier run left the video, so request a jump to the start
    if (state.time || this.run.player.jumpCounts.has(layer.id)) this.#requestJump(layer, state.time)
    else this.run.player.jumpCounts.set(layer.id, 0)
    return state
  }

  #playbackStateOf(layer: Layer): PlaybackState {
    let live = this.#live.get(layer.id)
    if (!live) this.#live.set(layer.id, (live = { duration: 0, ended: false, seek: null, last: null }))
    return live
  }

  #jumpCountOf({ id }: Layer): number {
    return this.run.player.jumpCounts.get(id) ?? 0
  }

  /** Makes the videos of a restored run continue at their saved times. */
  restoreVideoTimes() {
    for (const { layer, design } of this.#layers) {
      const { time } = this.#stateOf(layer, design)
      if (time) this.#requestJump(layer, time)
    }
  }

  resetVideosOf(screenId: string) {
    const { media } = screenStateOf(this.run.state, screenId)
    for (const id of Object.keys(media)) {
      delete media[id]
      const layer = this.run.it.doc.layer(id)
      if (layer) this.#requestJump(layer, trimStartOf(layer))
    }
  }

  #requestJump(layer: Layer, to: number) {
    const live = this.#playbackStateOf(layer)
    const end = live.duration || Number.POSITIVE_INFINITY
    live.seek = Math.min(end, Math.max(0, to))
    this.run.player.jumpCounts.set(layer.id, this.#jumpCountOf(layer) + 1)
    live.ended = false
    live.last = null
  }

  // ---------------------------------------------------------------- actions of the prototype

  performMediaAction(
    layer: Layer,
    { mediaAction = 'PLAY', mediaSkipByAmount = 0, mediaSkipToTime = 0 }: PrototypeAction,
  ) {
    const found = this.#layers.find((each) => each.layer.id === layer.id)
    if (!found) return
    const state = this.#stateOf(layer, found.design)
    switch (mediaAction) {
      case 'PLAY':
        return this.#setPlaying(layer, state, true)
      case 'PAUSE':
        return this.#setPlaying(layer, state, false)
      case 'TOGGLE_PLAY_PAUSE':
        return this.#setPlaying(layer, state, !this.#isPlaying(layer, state))
      case 'MUTE':
      case 'UNMUTE':
        state.muted = mediaAction === 'MUTE'
        return
      case 'TOGGLE_MUTE_UNMUTE':
        state.muted = !state.muted
        return
      case 'SKIP_TO':
        return this.#jumpTo(layer, state, mediaSkipToTime)
      default: {
        const by = mediaAction === 'SKIP_FORWARD' ? mediaSkipByAmount : -mediaSkipByAmount
        this.#jumpTo(layer, state, state.time + by)
      }
    }
  }

  /** Whether a video is playing. False once it has reached its end, until it jumps back. */
  #isPlaying(layer: Layer, { playing }: MediaState): boolean {
    return playing && !this.#playbackStateOf(layer).ended
  }

  #setPlaying(layer: Layer, state: MediaState, on: boolean) {
    const live = this.#playbackStateOf(layer)
    if (on && live.ended) this.#jumpTo(layer, state, trimStartOf(layer))
    state.playing = on
  }

  #jumpTo(layer: Layer, state: MediaState, to: number) {
    this.#requestJump(layer, to)
    state.time = this.#playbackStateOf(layer).seek ?? to
  }

  // ---------------------------------------------------------------- reports of the web page

  /** Handles the page's report on a video. Returns false if the layer isn't shown or has no video. */
  handleReport(layerId: string, report: MediaReport): boolean {
    const found = this.#layers.find(({ layer }) => layer.id === layerId)
    if (!found) return false
    const { layer, design } = found
    const live = this.#playbackStateOf(layer)
    live.duration = report.duration
    // the report was sent before the last jump, so its time is outdated
    if (report.seekSerial < this.#jumpCountOf(layer)) return true
    live.seek = null
    const state = this.#stateOf(layer, design)
    const { time } = report
    state.time = time
    if (mediaFillOf(layer)?.type !== 'VIDEO') return true
    const from = live.last
    live.last = time
    const end = trimEndOf(layer)
    const isOver = report.ended || (end > 0 && time >= end)
    if (state.playing) {
      // a looping video has restarted; smaller steps back are inaccuracies of the browser's clock
      const isNewRound = from !== null && !!playbackOf(layer).mediaLoop && from - time > live.duration / 2
      if (isNewRound) this.#triggerTimedInteractions(layer, from, live.duration)
      this.#triggerTimedInteractions(layer, isNewRound ? BEFORE_START : from, time)
    }
    if (isOver && !live.ended) this.#end(layer, state)
    else live.ended = isOver
    return true
  }

  /**
   * Triggers the interactions that are set for a playback time after `from`, up to and including `to`. `from` is null
   * for the first report after a start or a jump. Then only interactions at time 0 are triggered, if the video is at
   * its beginning.
   */
  #triggerTimedInteractions(layer: Layer, from: number | null, to: number) {
    for (const { event, actions } of interactionsOf(layer, 'ON_MEDIA_HIT')) {
      const at = event?.mediaHitTime ?? 0
      if (from === null ? at === 0 && to < 1 : from < at && at <= to)
        performActions(this.run, layer, actions ?? [])
    }
  }

  #end(layer: Layer, state: MediaState) {
    if (playbackOf(layer).mediaLoop) return this.#jumpTo(layer, state, trimStartOf(layer))
    this.#playbackStateOf(layer).ended = true
    // pause a trimmed video, because the browser would continue beyond its trimmed end
    if (isTrimmed(layer)) state.playing = false
    for (const { actions } of interactionsOf(layer, 'ON_MEDIA_END'))
      performActions(this.run, layer, actions ?? [])
  }

  // ---------------------------------------------------------------- controls

  /** The video whose controls are visible, because the pointer is over it or drags its timeline. */
  get controlledVideo(): { layer: Layer; state: MediaState; playing: boolean; duration: number } | null {
    const over = this.run.pointer.hoveredLayers
    for (const { layer, design } of this.#layers) {
      if (!playbackOf(layer).showControls || !(over.has(layer.id) || this.#scrubbed === layer.id)) continue
      const state = this.#stateOf(layer, design)
      const playing = this.#isPlaying(layer, state)
      return { layer, state, playing, duration: this.#playbackStateOf(layer).duration }
    }
    return null
  }

  get isTimelineDragged(): boolean {
    return this.#scrubbed !== null
  }

  /**
   * Handles a press on the video controls. Returns false if the press is elsewhere, so that the prototype handles it.
   */
  handleControlPress(point: Vector): boolean {
    const shown = this.controlledVideo
    if (!shown) return false
    const { layer, state, playing } = shown
    const { x, y } = this.run.canvasPositionOf(layer)
    const { scale } = this.run.area
    const [width, height] = [layer.laid.size.x * scale, layer.laid.size.y * scale]
    const [left, top] = [point.x - x, point.y - y]
    if (left < 0 || left > width || top < height - CONTROLS_HEIGHT || top > height) return false
    if (left < CONTROLS_HEIGHT) this.#setPlaying(layer, state, !playing)
    else if (left > width - CONTROLS_HEIGHT) state.muted = !state.muted
    else {
      this.#scrubbed = layer.id
      this.dragTimeline(point)
    }
    this.run.changed()
    return true
  }

  dragTimeline(point: Vector) {
    const shown = this.controlledVideo
    if (!shown) return
    const { layer, state, duration } = shown
    const { x } = this.run.canvasPositionOf(layer)
    const room = layer.laid.size.x * this.run.area.scale - 2 * CONTROLS_HEIGHT
    const share = Math.min(1, Math.max(0, (point.x - x - CONTROLS_HEIGHT) / Math.max(1, room)))
    this.#jumpTo(layer, state, share * duration)
    this.run.changed()
  }

  endTimelineDrag() {
    this.#scrubbed = null
  }
}

const playbackOf = (layer: Layer): VideoPlayback => layer.get('videoPlayback') ?? {}
const trimStartOf = (layer: Layer): number => (playbackOf(layer).startTimeMs ?? 0) / 1000
const trimEndOf = (layer: Layer): number => (playbackOf(layer).endTimeMs ?? 0) / 1000
const isTrimmed = (layer: Layer): boolean => trimStartOf(layer) > 0 || trimEndOf(layer) > 0
