import type { Layer } from '../layer.ts'
import { mixesWithBackground } from './blend.ts'
import { isBackdropEffect } from './effects.ts'

const mixers = new WeakMap<Layer, { rev: number; mixes: boolean }>()

/**
 * Whether a layer's appearance depends on the content behind the layer, because of a blend mode or an effect such as
 * background blur.
 */
export function dependsOnBackground(layer: Layer): boolean {
  const known = mixers.get(layer)
  if (known?.rev === layer.rev) return known.mixes
  const answer =
    layer.children.some(
      (c) => c.get('visible') && (mixesWithBackground(c.get('blendMode')) || dependsOnBackground(c)),
    ) ||
    layer.get('fillPaints').some((p) => mixesWithBackground(p.blendMode)) ||
    layer.get('strokePaints').some((p) => mixesWithBackground(p.blendMode)) ||
    layer.get('effects').some((e) => isBackdropEffect(e) || mixesWithBackground(e.blendMode))
  mixers.set(layer, { rev: layer.rev, mixes: answer })
  return answer
}
