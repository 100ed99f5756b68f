import { timelinePositionAfter } from '../../src/shared/motion/keyframe-times.ts'
import type { TimelineTrack } from '../../src/shared/motion/timeline-records.ts'
import { trackValueAt } from '../../src/shared/motion/track-value.ts'
import { findSharedLayer } from '../components/inner-layer.ts'
import { animationDelayOf, type SharedLayer, type SharedLayerTree } from '../components/shared-layers.ts'
import { resolvedInstanceOf, sharedLayersOf } from '../components/visible-values.ts'
import type { Doc } from '../doc/doc.ts'
import { changedFieldGroups } from '../doc/field-groups.ts'
import type { DocNode } from '../doc/node.ts'
import { FieldGroup } from '../engine.ts'
import { tracksForInnerLayers } from './animatable-layer.ts'
import { type AnimationPlan, animationPlanOf, readTracks, transformOriginOf } from './layer-plan.ts'
import { PosedLayer } from './posed-layer.ts'
import { currentTimelineOf, shownComponentOf, timelineFrameOf } from './timeline.ts'
import { hasTracksForInnerLayers, isComponentAnimated } from './timeline-model.ts'

const SIZES = FieldGroup.LAYOUT | FieldGroup.GEOMETRY

/**
 * The animated instances in the design whose timeline is shown. Each one plays its component's animation, delayed by
 * the instance's own offset.
 */
export class PosedInstances {
  #instances: readonly DocNode[] = []
  #plans = new Map<string, AnimationPlan | null>()

  constructor(readonly doc: Doc) {}

  setInstances(instances: readonly DocNode[]) {
    const moving = instances.filter((node) => {
      const main = shownComponentOf(node)
      return main !== null && (hasTracksForInnerLayers(node) || isComponentAnimated(main, new Set()))
    })
    const kept = new Set(moving)
    for (const node of this.#instances) if (!kept.has(node)) this.#removeMotionFrom(node)
    this.#instances = moving
    this.#plans = new Map()
  }

  removeMotion() {
    for (const node of this.#instances) this.#removeMotionFrom(node)
    this.#instances = []
  }

  reset() {
    this.#instances = []
    this.#plans.clear()
  }

  #removeMotionFrom(node: DocNode) {
    if (!node.animationDelayKey) return
    node.animationDelayKey = ''
    resolvedInstanceOf(node).content?.discardAnimatedCopies()
    this.doc.markChanged(node, FieldGroup.COLORS)
  }

  /** Updates all instances to a time of the design's timeline. Returns whether any of them looks different. */
  updateToTime(timeUs: number): boolean {
    let stirred = false
    const seen = new Set<SharedLayerTree>()
    for (const node of this.#instances) {
      const offset = animationDelayOf(node.rec)
      const own = innerTracksAt(node, timeUs)
      // Instances with the same phase share their resolved content. An instance with keyframes for its inner layers
      // needs separate content, so its id is added to the phase.
      const phase = own.length ? `+${offset}@${node.key}` : `+${offset}`
      const changed = node.animationDelayKey !== phase
      node.animationDelayKey = phase
      const body = sharedLayersOf(node)
      const main = shownComponentOf(node)
      if (!body || !main) continue
      const moved = this.#updateInnerLayers(body, main, timeUs - offset, own, seen)
      if (!moved && !changed) continue
      stirred = true
      this.doc.markChanged(node, FieldGroup.COLORS)
    }
    return stirred
  }

  /**
   * Updates the layers inside an instance to a time. `own` has the tracks that outer instances define for these layers.
   * Returns whether anything looks different.
   */
  #updateInnerLayers(
    body: SharedLayerTree,
    main: DocNode,
    elapsedUs: number,
    own: readonly InnerTrack[],
    seen: Set<SharedLayerTree>,
  ): boolean {
    // Equal instances share their layers, which have been updated already.
    if (seen.has(body)) return true
    seen.add(body)
    if (!timelineFrameOf(main)) return false
    const { durationUs, playback } = currentTimelineOf(main)
    const timeUs = timelinePositionAfter(elapsedUs, durationUs, playback)
    let moved = false
    let resized = false
    const inner = groupTracksByLayer(body, own)
    for (const sub of body.allLayers) {
      const tracks = inner.get(sub)?.flatMap(({ way, track }) => (way.length ? [] : track)) ?? []
      const plan =
        this.#planOf(sub.source, body.content.scale) ?? (tracks.length ? emptyPlan(sub.source) : null)
      if (!plan) continue
      const posed = (sub.animationState as PosedLayer | null) ?? new PosedLayer(plan, sub.laid.transform)
      sub.animationState = posed
      const changed = posed.show(sub, sub.fieldsWithoutAnimation, timeUs, tracks)
      if (!changed.fields && !changed.moved) continue
      moved = true
      if (changed.fields && changedFieldGroups(changed.fields, sub.visibleFields) & SIZES) resized = true
      sub.setComputedBox({ size: sub.laid.size, transform: posed.restingTransform })
      sub.redraw()
    }
    if (resized) body.layOut(body.root.laid.size)
    for (const sub of body.allLayers) {
      const nested = sub.isInstance ? sub.nestedTree : null
      const shown = nested?.content.main.node
      if (!nested || !shown) continue
      const further = inner.get(sub)?.filter(({ way }) => way.length) ?? []
      const all = [...innerTracksAt(sub.source, timeUs, body.content.scale), ...further]
      if (!all.length && !isComponentAnimated(shown, new Set())) continue
      if (!this.#updateInnerLayers(nested, shown, timeUs - animationDelayOf(sub.merged.rec), all, seen))
        continue
      sub.redraw()
      moved = true
    }
    return moved
  }

  #planOf(source: DocNode, scale: number): AnimationPlan | null {
    const key = `${source.key} ${scale}`
    let plan = this.#plans.get(key)
    if (plan === undefined) this.#plans.set(key, (plan = animationPlanOf(source, scale)))
    return plan
  }
}

/**
 * The track of a layer inside an instance, reduced to its value at one time. `way` has the ids that lead from the
 * instance to the layer.
 */
interface InnerTrack {
  way: readonly string[]
  track: TimelineTrack
}

/**
 * Returns the tracks that an instance defines for layers inside it, with their values at a time. They follow the
 * timeline of the design that contains the instance, not the component's.
 */
function innerTracksAt(instance: DocNode, timeUs: number, scale = 1): InnerTrack[] {
  return tracksForInnerLayers(instance).flatMap(({ way, track }) =>
    readTracks(instance, [track], scale).flatMap((one) => {
      const value = trackValueAt(one.keyframes, timeUs, one.loop)
      const [key] = one.keyframes
      return value && key ? { way, track: { ...one, keyframes: [{ ...key, value }] } } : []
    }),
  )
}

/**
 * Groups tracks by the layer to which the first id of their path leads. If the instance's component was swapped, the
 * matching layers of the new component are used.
 */
function groupTracksByLayer(
  layerTree: SharedLayerTree,
  tracks: readonly InnerTrack[],
): Map<SharedLayer, InnerTrack[]> {
  const found = new Map<SharedLayer, InnerTrack[]>()
  for (const { way, track } of tracks) {
    const sub = way[0] === undefined ? undefined : findSharedLayer(layerTree, way[0])
    if (sub) found.set(sub, [...(found.get(sub) ?? []), { way: way.slice(1), track }])
  }
  return found
}

const emptyPlan = (node: DocNode): AnimationPlan => ({
  tracks: [],
  clips: [],
  staggered: [],
  stagger: null,
  anchor: transformOriginOf(node),
})
