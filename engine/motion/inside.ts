/*
 * Moves the contents of component instances to the time that a playing design shows. An owner
 * hands over the instances with `take`, calls `show` for each time, and ends with `free`. Each
 * instance runs on its component's own timeline, shifted by its offset, and instances nested in it
 * run on the time that results. Changed layers are posed in place and the document is told which
 * instances to draw again.
 */
import { playedTime } from '../../src/shared/motion/play.ts'
import { type Body, offsetOf } from '../components/body.ts'
import { bodyOfInstance, expansionOf } from '../components/instances.ts'
import type { Doc } from '../doc/doc.ts'
import { groupsOf } from '../doc/groups.ts'
import type { DocNode } from '../doc/node.ts'
import { FieldGroup } from '../engine.ts'
import { isAnimated, shownMain, timelineRoot } from './model.ts'
import { type LayerPlan, planOf } from './plan.ts'
import { PosedLayer } from './state.ts'
import { liveTimeline } from './timeline.ts'

/**
 * Changes in these groups can affect the layout. Others only need a redraw.
 */
const SIZES = FieldGroup.LAYOUT | FieldGroup.GEOMETRY

/** Instances in a design that plays: each plays what moves in its component, as late as it says. */
export class PosedInstances {
  #instances: readonly DocNode[] = []
  #plans = new Map<DocNode, LayerPlan | null>()

  constructor(readonly doc: Doc) {}

  /**
   * Keeps only instances whose component is animated. Those that drop out are freed before the
   * list is replaced, as they couldn't be found afterwards. Plans are dropped too, so they are
   * made anew from the current nodes.
   */
  take(instances: readonly DocNode[]) {
    const moving = instances.filter((node) => {
      const main = shownMain(node)
      return main !== null && isAnimated(main, new Set())
    })
    const kept = new Set(moving)
    for (const node of this.#instances) if (!kept.has(node)) this.#free(node)
    this.#instances = moving
    this.#plans = new Map()
  }

  free() {
    for (const node of this.#instances) this.#free(node)
    this.#instances = []
  }

  /**
   * Unlike `free`, leaves the phases of the nodes as they are and doesn't touch the document.
   */
  forget() {
    this.#instances = []
    this.#plans.clear()
  }

  #free(node: DocNode) {
    if (!node.phase) return
    node.phase = ''
    expansionOf(node).content?.endPhases()
    this.doc.touch(node, FieldGroup.COLORS)
  }

  show(timeUs: number) {
    // Shared by all instances of this call, so a body that several of them use is posed once.
    const seen = new Set<Body>()
    for (const node of this.#instances) {
      const offset = offsetOf(node.rec)
      const phase = `+${offset}`
      const changed = node.phase !== phase
      node.phase = phase
      const body = bodyOfInstance(node)
      const main = shownMain(node)
      if (!body || !main) continue
      // An offset of 200000 at time 500000 plays the component at 300000.
      const moved = this.#put(body, main, timeUs - offset, seen)
      if (moved || changed) this.doc.touch(node, FieldGroup.COLORS)
    }
  }

  /** Answers whether anything in it looks different. */
  #put(body: Body, main: DocNode, elapsedUs: number, seen: Set<Body>): boolean {
    // equal ones are one
    if (seen.has(body)) return true
    seen.add(body)
    const design = timelineRoot(main)
    if (!design) return false
    const { durationUs, playback } = liveTimeline(design)
    const timeUs = playedTime(elapsedUs, durationUs, playback)
    let moved = false
    let resized = false
    for (const sub of body.all) {
      const plan = this.#planOf(sub.source)
      if (!plan) continue
      // The posed state is made at the first show and reused for later times.
      const posed = (sub.posed as PosedLayer | null) ?? new PosedLayer(plan, sub.laid.transform)
      sub.posed = posed
      const changed = posed.show(sub, sub.resting, timeUs)
      if (!changed.fields && !changed.moved) continue
      moved = true
      if (changed.fields && groupsOf(changed.fields, sub.shown) & SIZES) resized = true
      sub.takeLaid({ size: sub.laid.size, transform: posed.rest })
      sub.redraw()
    }
    // Waits until all layers are posed, and keeps the size that the body has.
    if (resized) body.layOut(body.root.laid.size)
    // Nested instances come after the layout. Their time starts from the played time of this body,
    // so they follow its playback, less their own offset.
    for (const sub of body.all) {
      const inner = sub.isInstance ? sub.inner : null
      const shown = inner?.content.main.node
      if (!inner || !shown || !isAnimated(shown, new Set())) continue
      if (!this.#put(inner, shown, timeUs - offsetOf(sub.merged.rec), seen)) continue
      sub.redraw()
      moved = true
    }
    return moved
  }

  #planOf(source: DocNode): LayerPlan | null {
    let plan = this.#plans.get(source)
    // Undefined means not asked yet, while null is a stored answer that there is no plan.
    if (plan === undefined) this.#plans.set(source, (plan = planOf(source)))
    return plan
  }
}
