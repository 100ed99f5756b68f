import type { Layer } from '../layer.ts'
import { type Picture, progressOf, type Transition } from './moves.ts'
import type { Run } from './run.ts'
import type { Shown } from './shown.ts'
import type { Still } from './stills.ts'

/** An old screen without the layers that move on their own. */
export interface OldScreen {
  shown: Shown
  still: Still
  without: ReadonlySet<Layer>
}

/** Milliseconds that a released transition takes for the whole distance. */
const SETTLE_MS = 300

/**
 * The transition between two scenes of a prototype: whole screens that move as images, or layers that are animated one
 * by one.
 */
export class Passage {
  transition: Transition | null = null
  /**
   * Creates an image of the current scene, or of the given old screen. Set by the code that draws; null without a
   * canvas.
   */
  picture: ((of?: OldScreen) => Picture | null) | null = null

  /** Ends a transition at once that a drag has released but that hasn't finished yet. */
  #letGo: (() => void) | null = null

  constructor(readonly run: Run) {}

  /** Whether anything is animated, so that frames have to follow each other. */
  get isMoving(): boolean {
    return this.transition !== null || this.run.motions.busy
  }

  /** Whether the change to another screen or overlay is still in progress. */
  get changesScene(): boolean {
    return this.transition !== null || this.run.motions.changesScene
  }

  begin(transition: Transition) {
    this.transition = transition
    this.run.it.redraw()
  }

  /** Ends a released transition at once. Called before anything else starts. */
  settle() {
    this.#letGo?.()
  }

  /** Ends the transition between whole screens. Layers that are animated on their own continue. */
  finish() {
    this.settle()
    const { transition } = this
    this.transition = null
    transition?.old?.release()
    if (transition) this.run.it.redraw()
  }

  tick() {
    const { transition, run } = this
    const { time } = run.clock
    run.motions.tick(time)
    if (transition && transition.held === undefined && progressOf(transition, time) >= 1) this.finish()
  }

  /** Starts the time of new transitions, after their first frame has been drawn. */
  drawn() {
    const { clock, player, motions } = this.run
    // the time that the first frame took isn't skipped in the animation
    const time = clock.at(player.now())
    if (this.transition) this.transition.started ??= time
    motions.drawn(time)
  }

  // ---------------------------------------------------------------- transitions controlled by a drag

  get held(): number {
    return this.transition?.held ?? this.run.motions.held ?? 0
  }

  hold(progress: number) {
    const { motions, it } = this.run
    if (this.transition) this.transition.held = progress
    if (motions.busy) motions.held = progress
    it.redraw()
  }

  /** Continues a released transition to its start or end, then calls `done`. */
  letGo(to: 0 | 1, done: () => void) {
    const { transition, held: from, run } = this
    const { clock, motions } = run
    if (!this.isMoving) return done()
    const ms = Math.max(1, SETTLE_MS * Math.abs(to - from))
    const started = clock.time
    const end = () => {
      this.#letGo = null
      done()
      if (this.transition === transition) this.finish()
      motions.finish()
    }
    this.#letGo = end
    const go = () => {
      if (this.#letGo !== end) return
      const part = Math.min(1, (clock.time - started) / ms)
      this.hold(from + (to - from) * part)
      if (part < 1) clock.after(1, go)
      else end()
    }
    go()
  }
}
