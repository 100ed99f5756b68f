import type { FieldClip } from '../../src/shared/motion/clip-effects.ts'
import { readFieldClip } from '../../src/shared/motion/clip-records.ts'
import { isEasing } from '../../src/shared/motion/easing.ts'
import type { KeyframeField } from '../../src/shared/motion/keyframe-fields.ts'
import type { LayerAnimations } from '../../src/shared/motion/layer-animation.ts'
import { scaleAnimationDistances } from '../../src/shared/motion/scale-animation.ts'
import { type AnimationClip, readAnimationClip } from '../../src/shared/motion/timeline-model.ts'
import {
  mergeTracksByField,
  readTrack,
  type TimelineTrack,
} from '../../src/shared/motion/timeline-records.ts'
import type { TextElementDelayBehaviour } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Vector } from '../layer.ts'
import { modeScopeOf } from '../variables/mode-scope.ts'
import { type AnimatableLayer, trackNodesOf, trackParentOf } from './animatable-layer.ts'

/** All animations of one layer, prepared so that they can be evaluated at any time. */
export interface AnimationPlan extends LayerAnimations {
  /** The point around which the layer rotates and scales, as a share of its size: 0.5 is the middle. */
  anchor: Vector
  /** How the layer's characters, words or lines are animated one after the other. Null if the text moves as a whole. */
  stagger: TextElementDelayBehaviour | null
  /** Preset animations that have their own settings for animating characters, words or lines one after the other. */
  staggered: readonly StaggeredClip[]
}
/** A preset animation that plays separately for each character, word or line of a text. */
export interface StaggeredClip {
  behaviour: TextElementDelayBehaviour
  /** Delay between the starts of two successive elements, as a share of the time that one element takes. */
  delay: number
  fields: readonly { field: KeyframeField; clip: FieldClip }[]
}

/**
 * Returns a track's keyframes, with distances multiplied by `scale`. This is the factor by which the instance that
 * plays them was scaled as a whole.
 */
const scaledKeyframesOf = ({ rec, motion }: DocNode, scale: number) =>
  motion.map((key) =>
    scale === 1 ? key.rec : { ...key.rec, ...scaleAnimationDistances(key.rec, rec, scale) },
  )
const motionNodesOfType = ({ motion }: DocNode, type: string) => motion.filter((one) => one.type === type)

/** Returns a layer's own tracks. Easings that are bound to variables have the variables' current values. */
export const ownTracksOf = (layer: AnimatableLayer): TimelineTrack[] =>
  readTracks(trackParentOf(layer), trackNodesOf(layer))

/**
 * Reads tracks from their stored nodes, and merges those of the same field. Variables have the values that apply at
 * `node`.
 */
export const readTracks = (node: DocNode, tracks: readonly DocNode[], instanceScale = 1): TimelineTrack[] =>
  mergeTracksByField(
    tracks.flatMap((record) => readTrack(record.rec, scaledKeyframesOf(record, instanceScale)) ?? []),
  ).map((track) => ({
    ...track,
    keyframes: track.keyframes.map((key) =>
      key.easingVariable ? { ...key, easing: variableEasingAt(node, key.easingVariable) ?? key.easing } : key,
    ),
  }))

const variableValueAt = (node: DocNode, variable: string | undefined) =>
  variable == null ? null : modeScopeOf(node, node.doc).value(variable)

function variableEasingAt(node: DocNode, variable: string | undefined) {
  const value = variableValueAt(node, variable)
  return isEasing(value) ? value : null
}

/** Reads a preset animation of a layer. Its delay, duration and easing have the current values of their variables. */
function readClipWithVariables(node: DocNode, clipNode: DocNode): AnimationClip {
  const clip = readAnimationClip(clipNode.rec, node.rec.styleIdsForAnimation)
  const { variables } = clip
  if (!variables) return clip
  const time = (variable: string | undefined, least: number) => {
    const ms = variableValueAt(node, variable)
    return typeof ms === 'number' ? Math.max(least, Math.round(ms * 1000)) : null
  }
  return {
    ...clip,
    startUs: time(variables.delay, 0) ?? clip.startUs,
    durationUs: time(variables.duration, 1) ?? clip.durationUs,
    easing: variableEasingAt(node, variables.easing) ?? clip.easing,
  }
}

export function transformOriginOf({ rec }: DocNode): Vector {
  const { x, y } = rec.motionTransformOrigin ?? {}
  return { x: (x?.value ?? 50) / 100, y: (y?.value ?? 50) / 100 }
}

/**
 * Collects a layer's animations, null if there are none. `instanceScale` is the factor by which the instance that shows
 * the layer was scaled as a whole.
 */
export function animationPlanOf(node: DocNode, instanceScale = 1): AnimationPlan | null {
  if (!node.motion.length) return null
  const tracks = readTracks(node, trackNodesOf(node), instanceScale)
  const clips: { field: KeyframeField; clip: FieldClip }[] = []
  const staggered: StaggeredClip[] = []
  for (const record of motionNodesOfType(node, 'ANIMATION_PRESET_INSTANCE')) {
    const clip = readClipWithVariables(node, record)
    if (clip.disabled) continue
    const fields = record.motion.flatMap(
      (track) => readFieldClip(clip, track.rec, scaledKeyframesOf(track, instanceScale)) ?? [],
    )
    const behaviour = record.rec.textElementDelayBehaviour
    if (!behaviour?.enabled || node.type !== 'TEXT') clips.push(...fields)
    else {
      const builtMs = Math.max(1, (fields[0]?.clip.builtUs ?? clip.durationUs) / 1000)
      staggered.push({ behaviour, delay: (behaviour.delayMs ?? 0) / builtMs, fields })
    }
  }
  if (!tracks.length && !clips.length && !staggered.length) return null
  const own = node.rec.textElementDelayBehaviour
  return {
    tracks,
    clips,
    anchor: transformOriginOf(node),
    stagger: own?.enabled && node.type === 'TEXT' ? own : null,
    staggered,
  }
}
