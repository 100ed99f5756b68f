import type { Easing } from '../../src/shared/motion/easing.ts'
import type { KeyframeField, KeyframeValue, Playback } from '../../src/shared/motion/fields.ts'
import type { DocNode } from '../doc/node.ts'
import { timelineRoot } from './model.ts'
import { type LayerPlan, planOf, tracksOf } from './plan.ts'
import { liveTimeline } from './timeline.ts'
import { clipKeyUs } from './turns.ts'

/** What moves in a design, with times from its start: animations as the keyframes that they come to. */
export interface ResolvedMotion {
  root: string
  durationUs: number
  playback: Playback
  layers: ResolvedLayer[]
}
export interface ResolvedLayer {
  node: string
  name: string
  /** Percent of its size. */
  anchor: { x: number; y: number }
  properties: ResolvedProperty[]
}
export interface ResolvedProperty {
  field: KeyframeField
  keyframes: { timeUs: number; value: KeyframeValue; easing: Easing }[]
  /** Its letters, words or lines begin one after the other. */
  stagger?: { delayMs: number; grouping: string }
}

function propertiesOf(node: DocNode, plan: LayerPlan): ResolvedProperty[] {
  const { stagger, clips, staggered } = plan
  const own = stagger && { delayMs: stagger.delayMs ?? 0, grouping: stagger.grouping ?? 'CHARACTER' }
  const manual = tracksOf(node).map(({ field, keyframes }) => ({
    field,
    keyframes: keyframes.map(({ timeUs, value, easing }) => ({ timeUs, value, easing })),
    ...(own && { stagger: own }),
  }))
  const played = [
    ...clips.map((clip) => ({ ...clip, series: null })),
    ...staggered.flatMap(({ fields, behaviour }) => fields.map((clip) => ({ ...clip, series: behaviour }))),
  ]
  return [
    ...manual,
    ...played.map(({ field, clip, series }) => ({
      field,
      keyframes: clip.keys.map((key) => ({
        timeUs: clipKeyUs(clip, key),
        value: key.value,
        easing: key.easing ?? clip.easing,
      })),
      ...(series && {
        stagger: { delayMs: series.delayMs ?? 0, grouping: series.grouping ?? 'CHARACTER' },
      }),
    })),
  ]
}

export function motionResolved(layer: DocNode): ResolvedMotion | null {
  const root = timelineRoot(layer)
  if (!root) return null
  const { durationUs, playback } = liveTimeline(root)
  const layers: ResolvedLayer[] = []
  const visit = (node: DocNode) => {
    const plan = planOf(node)
    if (plan)
      layers.push({
        node: node.key,
        name: node.rec.name ?? '',
        anchor: { x: plan.anchor.x * 100, y: plan.anchor.y * 100 },
        properties: propertiesOf(node, plan),
      })
    node.nodes.forEach(visit)
  }
  root.nodes.forEach(visit)
  return { root: root.key, durationUs, playback, layers }
}
