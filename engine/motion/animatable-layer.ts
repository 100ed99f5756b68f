import { guidKey, type NodeChange, parseGuid } from '../../src/shared/schema/index.ts'
import { InnerLayer } from '../components/inner-layer.ts'
import type { DocNode } from '../doc/node.ts'
import type { Layer } from '../layer.ts'

/**
 * A layer that can be animated. If it is inside an instance, its tracks are stored on the outermost instance, together
 * with the ids that lead from there to the layer.
 */
export type AnimatableLayer = DocNode | InnerLayer

export const isInsideInstance = (layer: Layer): layer is InnerLayer => layer instanceof InnerLayer
/**
 * Returns the stored layer whose children are the tracks: the layer itself or, inside an instance, the outermost
 * instance.
 */
export const trackParentOf = (layer: AnimatableLayer): DocNode =>
  isInsideInstance(layer) ? layer.top : layer

export const innerLayerPathOf = ({ guidPath }: Readonly<NodeChange>): string[] =>
  guidPath?.guids?.map(guidKey) ?? []
export const innerLayerPathFields = (layer: AnimatableLayer): Partial<NodeChange> =>
  isInsideInstance(layer) ? { guidPath: { guids: layer.path.map(parseGuid) } } : {}

/** Returns the stored nodes of a layer's own tracks. */
export function trackNodesOf(layer: AnimatableLayer): DocNode[] {
  const way = isInsideInstance(layer) ? layer.path.join() : ''
  return trackParentOf(layer).motion.filter(
    ({ type, rec }) =>
      type === 'KEYFRAME_TRACK' && (rec.guidPath || way ? innerLayerPathOf(rec).join() === way : true),
  )
}

/** Returns the tracks for layers inside an instance. `way` has the ids that lead from the instance to the layer. */
export const tracksForInnerLayers = ({ motion }: DocNode): { way: string[]; track: DocNode }[] =>
  motion.flatMap((track) =>
    track.type === 'KEYFRAME_TRACK' && track.rec.guidPath
      ? [{ way: innerLayerPathOf(track.rec), track }]
      : [],
  )
