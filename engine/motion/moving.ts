import { guidKey, type NodeChange, parseGuid } from '../../src/shared/schema/index.ts'
import { InnerLayer } from '../components/inner.ts'
import type { DocNode } from '../doc/node.ts'
import type { Layer } from '../layer.ts'

/**
 * A layer that can be animated. If it is inside an instance, its tracks are stored on the outermost instance, together
 * with the ids that lead from there to the layer.
 */
export type Moving = DocNode | InnerLayer

export const isInside = (layer: Layer): layer is InnerLayer => layer instanceof InnerLayer
/**
 * Returns the stored layer whose children are the tracks: the layer itself or, inside an instance, the outermost
 * instance.
 */
export const hostOf = (layer: Moving): DocNode => (isInside(layer) ? layer.top : layer)

export const wayOf = ({ guidPath }: Readonly<NodeChange>): string[] => guidPath?.guids?.map(guidKey) ?? []
export const wayFields = (layer: Moving): Partial<NodeChange> =>
  isInside(layer) ? { guidPath: { guids: layer.path.map(parseGuid) } } : {}

/** Returns the stored nodes of a layer's own tracks. */
export function trackNodes(layer: Moving): DocNode[] {
  const way = isInside(layer) ? layer.path.join() : ''
  return hostOf(layer).motion.filter(
    ({ type, rec }) => type === 'KEYFRAME_TRACK' && (rec.guidPath || way ? wayOf(rec).join() === way : true),
  )
}

/** Returns the tracks for layers inside an instance. `way` has the ids that lead from the instance to the layer. */
export const innerTracks = ({ motion }: DocNode): { way: string[]; track: DocNode }[] =>
  motion.flatMap((track) =>
    track.type === 'KEYFRAME_TRACK' && track.rec.guidPath ? [{ way: wayOf(track.rec), track }] : [],
  )
