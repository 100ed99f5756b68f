import { guidKey, type NodeChange, parseGuid } from '../../src/shared/schema/index.ts'
import { InnerLayer } from '../components/inner-layer.ts'
import type { DocNode } from '../doc/node.ts'
import type { Layer } from '../layer.ts'

/**
 * A layer that can be animated. The tracks of a layer inside an instance are stored on the outermost instance, together
 * with the path of ids that leads from there to the layer.
 */
export type AnimatableLayer = DocNode | InnerLayer

export const isInsideInstance = (layer: Layer): layer is InnerLayer => layer instanceof InnerLayer
/**
 * Returns the stored node that has the layer's tracks as children. This is the layer itself or, for a layer inside an
 * instance, the outermost instance.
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

/**
 * Returns the tracks that an instance has for the layers inside it. `way` is the path of ids from the instance to the
 * animated layer.
 */
export const tracksForInnerLayers = ({ motion }: DocNode): { way: string[]; track: DocNode }[] =>
  motion.flatMap((track) =>
    track.type === 'KEYFRAME_TRACK' && track.rec.guidPath
      ? [{ way: innerLayerPathOf(track.rec), track }]
      : [],
  )
