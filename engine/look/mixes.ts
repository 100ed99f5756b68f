/*
 * Finds out whether a layer's look depends on what is beneath it, searching its paints, effects
 * and visible descendants. Answers are cached until `rev` changes, so changes in descendants must
 * change it too.
 */
import type { Layer } from '../layer.ts'
import { blends } from './blend.ts'
import { isBackdropEffect } from './effects.ts'

const mixers = new WeakMap<Layer, { rev: number; mixes: boolean }>()

/** Something in the layer looks at what lies under it. */
export function mixes(layer: Layer): boolean {
  const known = mixers.get(layer)
  if (known?.rev === layer.rev) return known.mixes
  const answer =
    layer.children.some((c) => c.get('visible') && (blends(c.get('blendMode')) || mixes(c))) ||
    layer.get('fillPaints').some((p) => blends(p.blendMode)) ||
    layer.get('strokePaints').some((p) => blends(p.blendMode)) ||
    layer.get('effects').some((e) => isBackdropEffect(e) || blends(e.blendMode))
  // The layer's own blend mode is left to its parent's check.
  mixers.set(layer, { rev: layer.rev, mixes: answer })
  return answer
}
