import type { NodeRecord, WrittenFields } from '../../../../../engine/index.ts'
import { createGridFields, sessionForNewTracks } from '../../../../shared/geometry/grid-tracks.ts'
import { childFillForNewDirection, sizingForNewDirection } from '../../../../shared/geometry/sizing.ts'
import type { EditorController } from '../../controller/controller.ts'
import { readLayers, writeLayers } from '../handlers.ts'

export type Direction = 'HORIZONTAL' | 'VERTICAL' | 'GRID'

/**
 * Changes the direction of auto layouts. Their layers keep their width and height settings: fixed, hug contents or fill
 * container.
 */
export function setFlowDirection(
  ed: EditorController,
  refs: readonly string[],
  newDirection: Direction,
  moreFields: WrittenFields = {},
): void {
  for (const frame of readLayers(ed, refs)) {
    const children = ed.engine.readNode(frame.guid, { fields: [], childIds: true })?.childIds ?? []
    writeLayers(ed, children, (child) => childFillForNewDirection(child, frame, newDirection))
  }
  writeLayers(ed, refs, (frame) => ({
    ...directionFields(frame, newDirection),
    ...sizingForNewDirection(frame, newDirection),
    ...moreFields,
  }))
}

function directionFields(frame: NodeRecord, to: Direction): WrittenFields {
  if (to === 'GRID')
    return { ...createGridFields(frame, sessionForNewTracks(frame.guid)), stackWrap: 'NO_WRAP' }
  return to === 'VERTICAL' ? { stackMode: to, stackWrap: 'NO_WRAP' } : { stackMode: to }
}
