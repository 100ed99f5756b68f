import { displayedPlayheadTime } from '../../src/shared/motion/keyframe-times.ts'
import { contentSizedLayerLabel } from '../../src/shared/motion/timeline-frame.ts'
import { resolvedFieldsWithoutAnimation } from '../components/visible-values.ts'
import { changedFieldGroups } from '../doc/field-groups.ts'
import type { DocNode } from '../doc/node.ts'
import type { EngineInstance } from '../instance.ts'
import type { AnimationView, Layer, NodeChange } from '../layer.ts'
import type { Write } from '../steps/write.ts'
import type { AnimatableLayer } from './animatable-layer.ts'
import type { RecordFields } from './keyframe-values.ts'
import { findTrackNode } from './keyframes.ts'
import { type AnimationPlan, animationPlanOf } from './layer-plan.ts'
import { PosedInstances } from './posed-instances.ts'
import { PosedLayer } from './posed-layer.ts'
import { currentTimelineOf, timelineFrameOf } from './timeline.ts'
import { convertToKeyframes } from './user-changes.ts'

export interface MotionView {
  on: boolean
  /**
   * Id of the design to show. If null, it is the design that contains the selection or, without a selection, the last
   * one shown.
   */
  root: string | null
  timeUs: number
  autoKeyframe: boolean
}

/** Kinds of undo steps during which animation is switched off, so that they read the document's own values. */
const WRITES_WITHOUT_MOTION = new Set(['actor', 'system', 'play'])

/**
 * Shows one design at a time of its timeline. The animated values are never written to the stored records: they are
 * kept separately for each layer, and are removed while code runs that needs the document without animation.
 */
export class Pose implements AnimationView {
  view: MotionView = { on: false, root: null, timeUs: 0, autoKeyframe: false }
  design: DocNode | null = null
  #last: DocNode | null = null
  #plans = new Map<DocNode, AnimationPlan>()
  readonly #instances: PosedInstances
  #version = -1
  #stale = false
  /** Whether layers have been updated to a new time, but instances haven't yet. */
  #haveLayersChanged = false
  #runsWithoutMotion = 0
  #writeWithoutMotion: Write | null = null
  #isUserWrite = false

  constructor(readonly it: EngineInstance) {
    this.#instances = new PosedInstances(it.doc)
  }

  /** Number of animated layers in the design that is shown. */
  get layers(): number {
    return this.design ? this.#plans.size : 0
  }
  get shows(): boolean {
    return this.design !== null
  }
  /** The time that layers currently show, in microseconds. 0 while no animation is shown. */
  get timeUs(): number {
    return this.design ? displayedPlayheadTime(this.view.timeUs, currentTimelineOf(this.design)) : 0
  }

  setView(view: Partial<MotionView>) {
    const time = Number(view.timeUs)
    this.view = {
      on: view.on === true,
      root: typeof view.root === 'string' ? view.root : null,
      timeUs: Number.isFinite(time) ? Math.max(0, time) : 0,
      autoKeyframe: view.autoKeyframe === true,
    }
    this.#stale = true
    this.it.redraw()
  }

  /** Runs `fn` with all layers as they are in the document, without animation. */
  withoutAnimation<T>(fn: () => T): T {
    this.#runsWithoutMotion++
    try {
      if (this.design) this.it.updateDerivedState()
      return fn()
    } finally {
      if (--this.#runsWithoutMotion === 0 && this.view.on) this.it.updateDerivedState()
    }
  }

  pauseDuringWrite(write: Write) {
    this.#writeWithoutMotion = write
    this.it.updateDerivedState()
  }

  resizingSetsScaleKeyframes(layer: DocNode): boolean {
    if (!this.#isInShownDesign(layer) || !contentSizedLayerLabel(layer)) return false
    const isKeyed = (axis: string) =>
      findTrackNode(layer, { type: 'PROPERTY', name: `SCALE_${axis}` }) !== null
    return this.view.autoKeyframe || ['XY', 'X', 'Y'].some(isKeyed)
  }

  #isInShownDesign = (layer: DocNode) =>
    this.design !== null && layer !== this.design && timelineFrameOf(layer) === this.design

  asShown<T>(fn: () => T): T {
    const before = this.#isUserWrite
    this.#isUserWrite = true
    try {
      return fn()
    } finally {
      this.#isUserWrite = before
    }
  }

  runCallWrite<T>(fn: () => T): T {
    return this.#isUserWrite ? fn() : this.withoutAnimation(fn)
  }

  get #designToShow(): DocNode | null {
    const { it, view } = this
    if (this.#writeWithoutMotion !== it.steps.write) this.#writeWithoutMotion = null
    if (
      !view.on ||
      this.#runsWithoutMotion ||
      this.#writeWithoutMotion ||
      it.mode ||
      WRITES_WITHOUT_MOTION.has(it.steps.open ?? '')
    )
      return null
    const { doc, shownPage } = it
    const chosen = view.root ?? it.shownSelection[0]
    const layer = chosen === undefined ? null : doc.layer(chosen)
    let top = layer
    while (top?.containingInstance) top = top.containingInstance
    const design = top ? timelineFrameOf(top as DocNode) : null
    if (design) this.#last = design
    if (this.#last?.page && this.#last.page === shownPage) return this.#last
    // Without a selection, the timeline shows the page's first design.
    return (this.#last = shownPage?.nodes.find((node) => timelineFrameOf(node) === node) ?? null)
  }

  /**
   * Updates layers to the playhead's time, or removes the animation from them. `hasDocumentChanged`: whether the
   * document has changed, so that values without animation may be different.
   */
  updateAnimatedLayers(hasDocumentChanged: boolean) {
    const design = this.#designToShow
    const { doc } = this.it
    if (design !== this.design) {
      this.#removeMotion()
      this.design = design
      this.#version = -1
    }
    if (!design) return
    if (this.#version !== doc.animationVersion) this.#plan(design)
    else if (!hasDocumentChanged && !this.#stale) return
    this.#stale = false
    doc.isUpdatingAnimation = true
    try {
      const { timeUs } = this
      for (const [node, plan] of this.#plans) this.#updateLayer(node, plan, timeUs)
    } finally {
      doc.isUpdatingAnimation = false
    }
    this.#haveLayersChanged = true
    this.it.redraw()
  }

  updateInstanceAnimation(resized: boolean): boolean {
    if (!this.design || !(this.#haveLayersChanged || resized)) return false
    this.#haveLayersChanged = false
    const { doc } = this.it
    doc.isUpdatingAnimation = true
    try {
      return this.#instances.updateToTime(this.timeUs)
    } finally {
      doc.isUpdatingAnimation = false
    }
  }

  #plan(design: DocNode) {
    const old = this.#plans
    this.#plans = new Map()
    this.#version = design.doc.animationVersion
    const instances: DocNode[] = design.type === 'INSTANCE' ? [design] : []
    const visit = (node: DocNode) => {
      const plan = animationPlanOf(node)
      if (plan) this.#plans.set(node, plan)
      if (node.type === 'INSTANCE') instances.push(node)
      node.nodes.forEach(visit)
    }
    design.nodes.forEach(visit)
    for (const node of old.keys()) if (!this.#plans.has(node)) this.#removeMotionFrom(node)
    this.#instances.setInstances(instances)
  }

  #updateLayer(node: DocNode, plan: AnimationPlan, timeUs: number) {
    const { doc } = node
    const known = node.animationState as PosedLayer | null
    const posed =
      known?.plan === plan ? known : new PosedLayer(plan, known?.restingTransform ?? node.transform)
    if (known && posed !== known) {
      posed.fields = known.fields
      posed.moves = known.moves
    }
    node.animationState = posed
    const over = resolvedFieldsWithoutAnimation(node)
    const rec: RecordFields = over ? { ...node.rec, ...over } : node.rec
    const { fields } = posed.show(node, rec, timeUs)
    if (fields) doc.markChanged(node, changedFieldGroups(fields, { ...rec, ...posed.fields }))
    doc.applyLayoutResult(node, { transform: posed.applyMotion(posed.restingTransform, node.size) })
  }

  #removeMotionFrom(node: DocNode) {
    const posed = node.animationState as PosedLayer | null
    if (!posed) return
    node.animationState = null
    if (posed.fields || posed.elements) {
      const fields = (posed.fields ?? { fillPaints: undefined }) as Partial<NodeChange>
      node.doc.markChanged(node, changedFieldGroups(fields, node.rec))
    }
    node.doc.applyLayoutResult(node, { transform: posed.restingTransform })
  }

  #removeMotion() {
    if (!this.design) return
    const { doc } = this.it
    doc.isUpdatingAnimation = true
    try {
      for (const node of this.#plans.keys()) this.#removeMotionFrom(node)
      this.#instances.removeMotion()
    } finally {
      doc.isUpdatingAnimation = false
    }
    this.#plans.clear()
    this.design = null
    this.it.redraw()
  }

  forget() {
    this.#plans.clear()
    this.#instances.reset()
    this.design = this.#last = null
    this.#version = -1
  }

  writeKeyframes(write: Write, layer: Layer, fields: Partial<NodeChange>): Partial<NodeChange> | null {
    return this.design ? convertToKeyframes(this, write, layer as AnimatableLayer, fields) : null
  }
}
