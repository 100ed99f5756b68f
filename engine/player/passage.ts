import type { Layer } from '../layer.ts'
import { type Picture, progressOf, type Transition } from './moves.ts'
import type { Run } from './run.ts'
import type { Shown } from './shown.ts'
import type { Still } from './stills.ts'

/** A screen as it was, without some of its layers. */
export interface OldScreen {
  shown: Shown
  still: Still
  without: ReadonlySet<Layer>
}

/** What a hand let go of goes all the way in this time. */
const SETTLE_MS = 300

/** The way from one scene to the next, while it is under way: by its pictures, or by layers that move on their own. */
export class Passage {
  transition: Transition | null = null
  /** The last picture, or what is given in its place, from whoever draws; absent without a canvas. */
  picture: ((of?: OldScreen) => Picture | null) | null = null

  /** Ends at once what a hand let go of and is still on its way. */
  #letGo: (() => void) | null = null

  constructor(readonly run: Run) {}

  /** Something is on its way, and wants one frame after another. */
  get isMoving(): boolean {
    return this.transition !== null || this.run.motions.busy
  }

  /** Another screen, or an overlay, isn't there yet. */
  get changesScene(): boolean {
    return this.transition !== null || this.run.motions.changesScene
  }

  begin(transition: Transition) {
    this.transition = transition
    this.run.it.redraw()
  }

  /** Whatever a hand let go of is where it goes: before anything else begins. */
  settle() {
    this.#letGo?.()
  }

  /** The pictures are there. Layers that move by themselves go on. */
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

  /** A frame with all that it takes was drawn: its time begins now. */
  drawn() {
    const { clock, player, motions } = this.run
    // what its first picture took isn't missing from the way
    const time = clock.at(player.now())
    if (this.transition) this.transition.started ??= time
    motions.drawn(time)
  }

  // ---------------------------------------------------------------- in somebody's hand

  get held(): number {
    return this.transition?.held ?? this.run.motions.held ?? 0
  }

  hold(progress: number) {
    const { motions, it } = this.run
    if (this.transition) this.transition.held = progress
    if (motions.busy) motions.held = progress
    it.redraw()
  }

  /** It goes to one of its ends by itself. */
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
