import { keyframeFieldKey } from '../../../../shared/motion/keyframe-fields.ts'
import type { ResolvedMotion } from '../../../../shared/motion/resolved-motion.ts'
import type { SceneSamples as LayerSamples } from '../../../../shared/motion/vector-scene.ts'
import {
  analyzeMotionForSound,
  type MotionSamples,
  type MotionScore,
  sampleTimesUs,
} from '../../../../shared/sound/index.ts'
import type { EditorController } from '../../controller/controller.ts'

/**
 * Analyses the animation of a design, to find out which sounds fit it and when they should play. Returns null if the
 * layer has no timeline.
 */
export function analyzeTimelineForSound(
  { engine }: Pick<EditorController, 'engine'>,
  rootId: string,
  fps?: number,
): MotionScore | null {
  const resolved = engine.motionResolved(rootId)
  if (!resolved) return null
  const { x: width = 1, y: height = 1 } = engine.readNode(resolved.root)?.size ?? {}
  const sampled = sampleMotion(engine, resolved, fps)
  const moving = new Set(sampled?.layers.map(({ node }) => node.replace(/\/\d+$/, '')))
  // hidden layers can have keyframes too, but should have no sounds
  const isSeen = ({ node }: { node: string }) => !sampled || moving.has(node)
  return analyzeMotionForSound({
    resolved: {
      ...resolved,
      layers: resolved.layers.filter(isSeen).map((layer) => ({
        ...layer,
        properties: layer.properties.map((property) => ({
          ...property,
          field: keyframeFieldKey(property.field),
          keyframes: property.keyframes.map((key) => ({ ...key, value: key.value.value })),
        })),
      })),
    },
    rootSize: { width, height },
    samples: sampled && toScoreSamples(sampled),
  })
}

/**
 * Returns how the layers move over time. If the engine can't calculate that, the result is null, and movements are
 * judged by their easing.
 */
function sampleMotion(
  engine: EditorController['engine'],
  { root, durationUs }: ResolvedMotion,
  fps: number | undefined,
): LayerSamples | null {
  try {
    return engine.motionSamples(root, sampleTimesUs(durationUs, fps))
  } catch {
    return null
  }
}

const toScoreSamples = ({ times, layers }: LayerSamples): MotionSamples => ({
  timesUs: times,
  layers: new Map(
    layers.map(({ node, samples }) => [
      node,
      samples.map(({ t: matrix, w, h }, i) => ({ t: times[i]!, matrix, w, h })),
    ]),
  ),
})
