import type { Layer } from '../layer.ts'
import type { LayerSnapshot } from './layer-snapshots.ts'
import type { PrototypeRun } from './run.ts'
import { type SceneImage, type Transition, transitionProgressAt } from './transition-types.ts'
import type { VisibleScreen } from './visible-designs.ts'

/**
 * The old screen of a transition. `without` contains the layers that move independently, and are therefore left out of
 * the screen's image.
 */
export interface OldScreen {
  shown: VisibleScreen
  snapshot: LayerSnapshot
  without: ReadonlySet<Layer>
}

/**
 * How long a transition continues after the user releases a drag that controls it, in milliseconds for the whole
 * distance.
 */
const SETTLE_MS = 300

/**
 * The transition between two scenes of a prototype: whole screens that move as images, or layers that are animated one
 * by one.
 */
export class SceneTransition {
  transition: Transition | null = null
  /**
   * Creates an image of the current scene, or of the given old screen. Set by the code that draws; null without a
   * canvas.
   */
  createSceneImage: ((of?: OldScreen) => SceneImage | null) | null = null

  /** Immediately ends a transition that still continues after the user has released its drag. Null if there is none. */
  #endReleasedDrag: (() => void) | null = null

  constructor(readonly run: PrototypeRun) {}

  /** Whether anything is animated, so that frames have to follow each other. */
  get isMoving(): boolean {
    return this.transition !== null || this.run.layerAnimations.busy
  }

  /** Whether the change to another screen or overlay is still in progress. */
  get isChangingScene(): boolean {
    return this.transition !== null || this.run.layerAnimations.isChangingScene
  }

  startTransition(transition: Transition) {
    this.transition = transition
    this.run.it.redraw()
  }

  /**
   * Immediately ends a transition that still continues after the user has released its drag. Called before the next
   * press or transition.
   */
  finishReleased() {
    this.#endReleasedDrag?.()
  }

  /** Ends the transition between whole screens. Layers that are animated on their own continue. */
  finishTransition() {
    this.finishReleased()
    const { transition } = this
    this.transition = null
    transition?.oldScene?.release()
    if (transition) this.run.it.redraw()
  }

  endFinishedAnimations() {
    const { transition, run } = this
    const { time } = run.clock
    run.layerAnimations.removeEndedAnimations(time)
    if (transition && transition.dragProgress === undefined && transitionProgressAt(transition, time) >= 1)
      this.finishTransition()
  }

  /** Sets the start time of new transitions. Called after their first frame has been drawn. */
  setTransitionStartTimes() {
    const { clock, player, layerAnimations } = this.run
    // the time starts after the first frame, so that a slow first frame doesn't make the animation skip its beginning
    const time = clock.at(player.now())
    if (this.transition) this.transition.started ??= time
    layerAnimations.startNewAnimations(time)
  }

  // ---------------------------------------------------------------- transitions controlled by a drag

  get dragProgress(): number {
    return this.transition?.dragProgress ?? this.run.layerAnimations.dragProgress ?? 0
  }

  setDragProgress(progress: number) {
    const { layerAnimations, it } = this.run
    if (this.transition) this.transition.dragProgress = progress
    if (layerAnimations.busy) layerAnimations.dragProgress = progress
    it.redraw()
  }

  /**
   * After the user has released a drag, continues its transition to the start (0) or end (1). Then calls `onSettled`.
   */
  settleAfterDrag(targetProgress: 0 | 1, onSettled: () => void) {
    const { transition, dragProgress: from, run } = this
    const { clock, layerAnimations } = run
    if (!this.isMoving) return onSettled()
    const ms = Math.max(1, SETTLE_MS * Math.abs(targetProgress - from))
    const started = clock.time
    const end = () => {
      this.#endReleasedDrag = null
      onSettled()
      if (this.transition === transition) this.finishTransition()
      layerAnimations.endAllAnimations()
    }
    this.#endReleasedDrag = end
    const go = () => {
      if (this.#endReleasedDrag !== end) return
      const part = Math.min(1, (clock.time - started) / ms)
      this.setDragProgress(from + (targetProgress - from) * part)
      if (part < 1) clock.after(1, go)
      else end()
    }
    go()
  }
}
