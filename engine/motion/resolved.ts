/*
 * Lists a design's animations as plain keyframes, in the layer order of the document.
 * `resolveMotion` goes from any layer up to its timeline frame and then visits that frame's
 * descendants. Each layer's animation plan supplies its own tracks and its clips, which are
 * brought into the same form. For staggered text, the delay between elements is added to the
 * property.
 */
import type {
  ResolvedLayer,
  ResolvedMotion,
  ResolvedProperty,
} from '../../src/shared/motion/resolved-motion.ts'
import type { TimelineTrack } from '../../src/shared/motion/timeline-records.ts'
import type { TextElementDelayBehaviour } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import { clipKeyframeTimeUs } from './keyframe-times.ts'
import { type AnimationPlan, animationPlanOf, ownTracksOf } from './layer-plan.ts'
import { staggerCountsOf } from './staggered-text.ts'
import { currentTimelineOf, timelineFrameOf } from './timeline.ts'
import { timelineRowsInside } from './timeline-model.ts'

function staggerOf(
  node: DocNode,
  behaviour: TextElementDelayBehaviour,
  delayMs: (delays: number) => number,
): ResolvedProperty['stagger'] {
  // `delayMs` receives the number of delays that the last element waits, so a caller can fit the
  // delay to the text's length.
  const { elements, delays } = staggerCountsOf(node, behaviour)
  return { elements, delayMs: delayMs(delays), grouping: behaviour.grouping ?? 'CHARACTER' }
}

const propertyOfTrack = ({ field, keyframes }: TimelineTrack): ResolvedProperty => ({
  field,
  keyframes: keyframes.map(({ timeUs, value, easing }) => ({ timeUs, value, easing })),
})

function animatedPropertiesOf(node: DocNode, plan: AnimationPlan): ResolvedProperty[] {
  const { stagger, clips, staggered } = plan
  const own = stagger && staggerOf(node, stagger, () => stagger.delayMs ?? 0)
  const manual = ownTracksOf(node).map((track) => ({
    ...propertyOfTrack(track),
    ...(own && { stagger: own }),
  }))
  const played = [
    ...clips.map((one) => ({ ...one, stagger: null })),
    ...staggered.flatMap(({ fields, behaviour, delay }) =>
      fields.map((one) => {
        // The delay is shortened so that the last element ends exactly with the clip.
        const apart = (delays: number) => (delay * one.clip.durationUs) / 1000 / (1 + delay * delays)
        // With a delay of 0.5, a clip of 1,000,000 µs and 4 delays, this gives 500 / 3 ≈ 167 ms.
        // Each element then moves for about 333 ms, and the last one starts at 667 ms and ends at
        // 1000 ms.
        return { ...one, stagger: staggerOf(node, behaviour, apart) }
      }),
    ),
  ]
  return [
    ...manual,
    ...played.map(({ field, clip, stagger: series }) => ({
      field,
      keyframes: clip.keys.map((key) => ({
        timeUs: clipKeyframeTimeUs(clip, key),
        value: key.value,
        easing: key.easing ?? clip.easing,
      })),
      ...(series && { stagger: series }),
    })),
  ]
}

export function resolveMotion(layer: DocNode): ResolvedMotion | null {
  const root = timelineFrameOf(layer)
  if (!root) return null
  const { durationUs, playback } = currentTimelineOf(root)
  const layers: ResolvedLayer[] = []
  const visit = (node: DocNode) => {
    // Layers without a plan get no entry, but their descendants are still visited. Anchors are
    // shares of the size and are returned as percentages, so 0.5 becomes 50.
    const plan = animationPlanOf(node)
    if (plan)
      layers.push({
        node: node.key,
        name: node.get('name'),
        anchor: { x: plan.anchor.x * 100, y: plan.anchor.y * 100 },
        properties: animatedPropertiesOf(node, plan),
      })
    for (const { node: inner, name, tracks } of timelineRowsInside(node, 0))
      layers.push({ node: inner, name, anchor: { x: 50, y: 50 }, properties: tracks.map(propertyOfTrack) })
    node.nodes.forEach(visit)
  }
  root.nodes.forEach(visit)
  return { root: root.key, durationUs, playback, layers }
}
