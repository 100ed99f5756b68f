import type { Layer } from '../layer.ts'
import type { LayerSnapshot } from './layer-snapshots.ts'
import type { PrototypeRun } from './run.ts'
import { type SceneImage, type Transition, transitionProgressAt } from './transition-types.ts'
import type { VisibleScreen } from './visible-designs.ts'

/** An old screen without the layers that move on their own. */
export interface OldScreen {
  shown: VisibleScreen
  still: LayerSnapshot
  without: ReadonlySet<Layer>
}

/** Milliseconds that a released transition takes for the whole distance. */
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
  picture: ((of?: OldScreen) => SceneImage | null) | null = null

  /** Ends a transition at once that a drag has released but that hasn't finished yet. */
  #letGo: (() => void) | null = null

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

  /** Ends a released transition at once. Called before anything else starts. */
  finishReleased() {
    this.#letGo?.()
  }

  /** Ends the transition between whole screens. Layers that are animated on their own continue. */
  finishTransition() {
    this.finishReleased()
    const { transition } = this
    this.transition = null
    transition?.old?.release()
    if (transition) this.run.it.redraw()
  }

  endFinishedAnimations() {
    const { transition, run } = this
    const { time } = run.clock
    run.layerAnimations.removeEndedAnimations(time)
    if (transition && transition.held === undefined && transitionProgressAt(transition, time) >= 1)
      this.finishTransition()
  }

  /** Starts the time of new transitions, after their first frame has been drawn. */
  setTransitionStartTimes() {
    const { clock, player, layerAnimations } = this.run
    // the time that the first frame took isn't skipped in the animation
    const time = clock.at(player.now())
    if (this.transition) this.transition.started ??= time
    layerAnimations.startNewAnimations(time)
  }

  // ---------------------------------------------------------------- transitions controlled by a drag

  get dragProgress(): number {
    return this.transition?.held ?? this.run.layerAnimations.held ?? 0
  }

  setDragProgress(progress: number) {
    const { layerAnimations, it } = this.run
    if (this.transition) this.transition.held = progress
    if (layerAnimations.busy) layerAnimations.held = progress
    it.redraw()
  }

  /** Continues a released transition to its start or end, then calls `onSettled`. */
  settleAfterDrag(targetProgress: 0 | 1, onSettled: () => void) {
    const { transition, dragProgress: from, run } = this
    const { clock, layerAnimations } = run
    if (!this.isMoving) return onSettled()
    const ms = Math.max(1, SETTLE_MS * Math.abs(targetProgress - from))
    const started = clock.time
    const end = () => {
      this.#letGo = null
      onSettled()
      if (this.transition === transition) this.finishTransition()
      layerAnimations.endAllAnimations()
    }
    this.#letGo = end
    const go = () => {
      if (this.#letGo !== end) return
      const part = Math.min(1, (clock.time - started) / ms)
      this.setDragProgress(from + (targetProgress - from) * part)
      if (part < 1) clock.after(1, go)
      else end()
    }
    go()
  }
}
