import { type CommandName, OK } from '../../../../engine/index.ts'
import type { TimelineModel } from '../../../shared/motion/timeline-model.ts'
import type { EditorController } from '../controller/controller.ts'
import { Store } from '../controller/store.ts'
import { isTimelineShown, type MotionUi } from '../controller/ui-state.ts'
import { perFileService } from '../file-services.ts'
import { AudioLibrary } from './audio/audio-library.ts'
import { AudioPlayer } from './audio/audio-player.ts'
import { PlayheadClock } from './playhead-clock.ts'

/** How often panels update their values while an animation is playing, in ms. */
const PANEL_UPDATE_MS = 100
const INITIAL_STATE: MotionUi = { timeUs: 0, autoKeyframe: false, playing: false }

export const audioLibraryOf = perFileService(
  (ed: EditorController) => new AudioLibrary({ bytes: (id) => ed.images.bytes(id) }),
)

/** Manages the timeline of the open file: its playhead, its sound and changes to its animations. */
export class MotionHost {
  /** The position of the playhead, updated in every frame. */
  readonly playhead = new Store({ timeUs: 0 })
  readonly #clock: PlayheadClock
  readonly #player: AudioPlayer
  readonly #listeners = new Set<() => void>()
  readonly #offs: (() => void)[]
  #model: TimelineModel | null = null
  #stale = true
  #read = 0

  constructor(readonly ed: EditorController) {
    this.#player = new AudioPlayer(audioLibraryOf(ed))
    this.#clock = new PlayheadClock({
      durationUs: 1,
      playback: 'LOOP',
      onTime: (timeUs) => {
        this.#player.syncToTime(timeUs)
        this.#show(timeUs, performance.now() - this.#read > PANEL_UPDATE_MS)
      },
      onEnd: () => this.pause(),
      master: this.#player.audioClockMs,
    })
    const changed = () => {
      this.#stale = true
      this.#keepPlayheadInTimeline()
      for (const listener of [...this.#listeners]) listener()
    }
    this.#offs = [
      ed.engine.on('MOTION_CHANGED', changed),
      // stop playing when a keyframe is set, because a drag would otherwise set one in every frame
      ed.engine.on('KEYFRAME_SET', () => {
        if (this.#clock.playing) this.pause()
      }),
      ed.store.subscribe('selection', changed),
      ed.store.subscribe('page', changed),
      ed.ui.subscribe(() => {
        if (this.#clock.playing && !isTimelineShown(ed.ui.get())) this.pause()
      }),
    ]
  }

  dispose() {
    this.#clock.pause()
    this.#player.stop()
    for (const off of this.#offs) off()
  }

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** Returns the timeline of the selection, or the last shown timeline. */
  getModel = (): TimelineModel | null => {
    const { engine } = this.ed
    if (!this.#stale || engine.destroyed) return this.#model
    this.#stale = false
    try {
      const model = engine.motionTimeline(null)
      if (model === this.#model) return model
      this.#model = model
      if (model) this.#clock.configure(model.durationUs, model.playback)
      this.#player.setModel(model)
    } catch {
      // the engine can't read the timeline during a drag, so keep the last one
    }
    return this.#model
  }

  /** Moves the playhead back if the timeline has become shorter, and stops playing if it was deleted. */
  #keepPlayheadInTimeline() {
    const { ed } = this
    if (ed.engine.destroyed || !isTimelineShown(ed.ui.get())) return
    const before = this.#model
    const model = this.getModel()
    if (!this.#clock.playing) {
      if (model && this.playhead.get().timeUs > model.durationUs) this.seek(model.durationUs)
    } else if (before && before.root !== model?.root && !ed.engine.readNode(before.root)) this.pause()
  }

  // ---------------------------------------------------------------- state of the timeline panel

  get ui(): MotionUi {
    return this.ed.ui.get().motion ?? INITIAL_STATE
  }
  set(patch: Partial<MotionUi>) {
    this.ed.ui.set({ motion: { ...this.ui, ...patch } })
  }

  // ---------------------------------------------------------------- the playhead

  /** Shows a moment of the animation on the canvas. With `updatesPanels`, panels also show the values at that time. */
  #show(timeUs: number, updatesPanels: boolean) {
    const { ed } = this
    if (ed.engine.destroyed) return
    this.playhead.set({ timeUs })
    ed.engine.setMotion({ on: true, root: null, timeUs, autoKeyframe: this.ui.autoKeyframe })
    if (!updatesPanels) return
    this.#read = performance.now()
    this.set({ timeUs })
    ed.store.invalidateAllNodes()
  }

  seek = (timeUs: number): void => {
    const time = Math.round(Math.min(this.getModel()?.durationUs ?? 0, Math.max(0, timeUs)))
    this.#clock.seek(time)
    if (this.#clock.playing) this.#player.start(time)
    this.#show(time, true)
  }

  toggle = (): void => (this.#clock.playing ? this.pause() : this.play())

  play() {
    if (!this.getModel()) return
    const { timeUs } = this.playhead.get()
    this.ed.finishEdit()
    this.set({ playing: true })
    this.#clock.play(timeUs)
    this.#player.start(this.#clock.time)
  }

  pause() {
    this.#clock.pause()
    this.#player.stop()
    this.set({ playing: false })
    if (isTimelineShown(this.ed.ui.get())) this.#show(this.#clock.time, true)
  }

  toggleAutoKeyframe = (): void => {
    this.set({ autoKeyframe: !this.ui.autoKeyframe })
    this.#show(this.playhead.get().timeUs, true)
  }

  /** Shows another time without moving the playhead, for example while the user tries out an animation style. */
  preview(timeUs: number) {
    const { engine } = this.ed
    if (!engine.destroyed)
      engine.setMotion({ on: true, root: null, timeUs, autoKeyframe: this.ui.autoKeyframe })
  }

  // ---------------------------------------------------------------- changes to the document

  run = (name: CommandName, args: Record<string, unknown>): boolean =>
    !this.ed.engine.destroyed && this.ed.engine.runMotionCommand(name, args) === OK

  /** Runs a command, and returns the ids of what it created. */
  runCreateCommand(command: CommandName, args: Record<string, unknown>): string[] {
    if (this.ed.engine.destroyed) return []
    const { status, created } = this.ed.engine.runMotionCommandCreating(command, args)
    return status === OK ? created : []
  }

  /**
   * Makes a change as an undo step. During a drag, this is called for each value, and only the last call has `final`
   * set. All these calls form one undo step.
   */
  edit(label: string, final: boolean, write: () => void) {
    this.ed.edit(label, { final }, write)
  }
}

export const motionHostOf = perFileService((ed: EditorController) => new MotionHost(ed))
