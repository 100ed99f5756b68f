import { fieldClipOf } from '../../src/shared/motion/clip-records.ts'
import type { FieldClip } from '../../src/shared/motion/clips.ts'
import { isEasing } from '../../src/shared/motion/easing.ts'
import type { KeyframeField } from '../../src/shared/motion/fields.ts'
import type { LayerMotion } from '../../src/shared/motion/layer-at.ts'
import { type AnimationClip, clipOf } from '../../src/shared/motion/model.ts'
import { joinedTracks, type TimelineTrack, trackOf } from '../../src/shared/motion/records.ts'
import { scaledMotion } from '../../src/shared/motion/scaled.ts'
import type { TextElementDelayBehaviour } from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { Vector } from '../layer.ts'
import { scopeAt } from '../variables/scope.ts'
import { hostOf, type Moving, trackNodes } from './moving.ts'

/** What moves of one layer, ready to be asked for a time. */
export interface LayerPlan extends LayerMotion {
  /** The point that it turns and grows around, in shares of its size. */
  anchor: Vector
  /** Its letters, words or lines begin one after the other. */
  stagger: TextElementDelayBehaviour | null
  /** The same for what single clips do. */
  staggered: readonly StaggeredClip[]
}
/** A clip that plays for each letter, word or line by itself. */
export interface StaggeredClip {
  behaviour: TextElementDelayBehaviour
  /** How much of the clip's length lies between one element's start and the next, when all play for the whole of it. */
  delay: number
  fields: readonly { field: KeyframeField; clip: FieldClip }[]
}

/** A track's keyframes; `scale`: as an instance plays them that is scaled as a whole. */
const keyframesOf = ({ rec, motion }: DocNode, scale: number) =>
  motion.map((key) => (scale === 1 ? key.rec : { ...key.rec, ...scaledMotion(key.rec, rec, scale) }))
const of = ({ motion }: DocNode, type: string) => motion.filter((one) => one.type === type)

/** A layer's own tracks, with the easings that variables give them now. */
export const tracksOf = (layer: Moving): TimelineTrack[] => livingTracks(hostOf(layer), trackNodes(layer))

/** `node`: where variables have their values. */
export const livingTracks = (node: DocNode, tracks: readonly DocNode[], scale = 1): TimelineTrack[] =>
  joinedTracks(tracks.flatMap((record) => trackOf(record.rec, keyframesOf(record, scale)) ?? [])).map(
    (track) => ({
      ...track,
      keyframes: track.keyframes.map((key) =>
        key.easingVariable ? { ...key, easing: easingOf(node, key.easingVariable) ?? key.easing } : key,
      ),
    }),
  )

const valueOf = (node: DocNode, variable: string | undefined) =>
  variable == null ? null : scopeAt(node, node.doc).value(variable)

function easingOf(node: DocNode, variable: string | undefined) {
  const value = valueOf(node, variable)
  return isEasing(value) ? value : null
}

/** An animation of a layer, with the times and the easing that variables give it now. */
function clipFrom(node: DocNode, record: DocNode): AnimationClip {
  const clip = clipOf(record.rec, node.rec.styleIdsForAnimation)
  const { variables } = clip
  if (!variables) return clip
  const time = (variable: string | undefined, least: number) => {
    const ms = valueOf(node, variable)
    return typeof ms === 'number' ? Math.max(least, Math.round(ms * 1000)) : null
  }
  return {
    ...clip,
    startUs: time(variables.delay, 0) ?? clip.startUs,
    durationUs: time(variables.duration, 1) ?? clip.durationUs,
    easing: easingOf(node, variables.easing) ?? clip.easing,
  }
}

export function anchorOf({ rec }: DocNode): Vector {
  const { x, y } = rec.motionTransformOrigin ?? {}
  return { x: (x?.value ?? 50) / 100, y: (y?.value ?? 50) / 100 }
}

/** Null for a layer that nothing moves. `scale`: of the instance that shows it. */
export function planOf(node: DocNode, scale = 1): LayerPlan | null {
  if (!node.motion.length) return null
  const tracks = livingTracks(node, trackNodes(node), scale)
  const clips: { field: KeyframeField; clip: FieldClip }[] = []
  const staggered: StaggeredClip[] = []
  for (const record of of(node, 'ANIMATION_PRESET_INSTANCE')) {
    const clip = clipFrom(node, record)
    if (clip.disabled) continue
    const fields = record.motion.flatMap(
      (track) => fieldClipOf(clip, track.rec, keyframesOf(track, scale)) ?? [],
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
    anchor: anchorOf(node),
    stagger: own?.enabled && node.type === 'TEXT' ? own : null,
    staggered,
  }
}
