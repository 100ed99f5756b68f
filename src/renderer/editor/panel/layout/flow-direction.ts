/*
 * Changes the direction of auto layout frames in two steps, children first. Their new fill
 * settings are worked out from the frame as it was, so writing the frames first would hand over
 * records that already have the new direction.
 */
import type { NodeRecord, WrittenFields } from '../../../../../engine/index.ts'
import { createGridLayoutFields, sessionForNewTracks } from '../../../../shared/geometry/grid-tracks.ts'
import { childFillForNewDirection, sizingForNewDirection } from '../../../../shared/geometry/sizing.ts'
import type { EditorController } from '../../controller/controller.ts'
import { readLayers, writeLayerFields } from '../handlers.ts'

export type Direction = 'HORIZONTAL' | 'VERTICAL' | 'GRID'

/**
 * Changes the direction of auto layout frames. The layers inside keep their sizing on each axis: fixed, hug contents or
 * fill container.
 */
export function setFlowDirection(
  ed: EditorController,
  frameIds: readonly string[],
  newDirection: Direction,
  extraFields: WrittenFields = {},
): void {
  for (const frame of readLayers(ed, frameIds)) {
    const children = ed.engine.readNode(frame.guid, { fields: [], childIds: true })?.childIds ?? []
    writeLayerFields(ed, children, (child) => childFillForNewDirection(child, frame, newDirection))
  }
  // Later spreads win, so `extraFields` can replace any field computed here.
  writeLayerFields(ed, frameIds, (frame) => ({
    ...directionFields(frame, newDirection),
    ...sizingForNewDirection(frame, newDirection),
    ...extraFields,
  }))
}

/**
 * Grid and vertical layouts switch wrapping off. Changing to horizontal leaves `stackWrap` alone.
 */
function directionFields(frame: NodeRecord, to: Direction): WrittenFields {
  if (to === 'GRID')
    return { ...createGridLayoutFields(frame, sessionForNewTracks(frame.guid)), stackWrap: 'NO_WRAP' }
  return to === 'VERTICAL' ? { stackMode: to, stackWrap: 'NO_WRAP' } : { stackMode: to }
}
