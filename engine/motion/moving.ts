import { guidKey, type NodeChange, parseGuid } from '../../src/shared/schema/index.ts'
import { InnerLayer } from '../components/inner.ts'
import type { DocNode } from '../doc/node.ts'
import type { Layer } from '../layer.ts'

/** A layer that can move. The tracks of one inside an instance hang on the outermost instance and name their way in. */
export type Moving = DocNode | InnerLayer

export const isInside = (layer: Layer): layer is InnerLayer => layer instanceof InnerLayer
/** The stored layer that its tracks hang on. */
export const hostOf = (layer: Moving): DocNode => (isInside(layer) ? layer.top : layer)

export const wayOf = ({ guidPath }: Readonly<NodeChange>): string[] => guidPath?.guids?.map(guidKey) ?? []
export const wayFields = (layer: Moving): Partial<NodeChange> =>
  isInside(layer) ? { guidPath: { guids: layer.path.map(parseGuid) } } : {}

/** A layer's own tracks, as they are stored. */
export function trackNodes(layer: Moving): DocNode[] {
  const way = isInside(layer) ? layer.path.join() : ''
  return hostOf(layer).motion.filter(
    ({ type, rec }) => type === 'KEYFRAME_TRACK' && (rec.guidPath || way ? wayOf(rec).join() === way : true),
  )
}

/** Tracks of what an instance shows, by the way to their layers. */
export const innerTracks = ({ motion }: DocNode): { way: string[]; track: DocNode }[] =>
  motion.flatMap((track) =>
    track.type === 'KEYFRAME_TRACK' && track.rec.guidPath ? [{ way: wayOf(track.rec), track }] : [],
  )
