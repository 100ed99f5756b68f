import type { NodeRecord, WrittenFields } from '../../../../../engine/index.ts'
import { sessionForNewTracks, setTrackCount, tracksOf } from '../../../../shared/geometry/grid-tracks.ts'
import type { ToolEnv } from '../calls/tool-env.ts'

const HUG = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'

/**
 * Returns additional settings for a frame that becomes a grid. They distribute its layers over the cells, because
 * otherwise all would be in the first cell. A new frame without a size becomes as large as its grid.
 */
export function defaultsForNewGrid(
  spec: Readonly<Record<string, unknown>>,
  previousNode: NodeRecord,
  { stackMode, gridAutoTracks = 'ROWS' }: WrittenFields,
  isNewFrame = false,
): WrittenFields {
  if (stackMode !== 'GRID' || previousNode.stackMode === 'GRID') return {}
  const gap = typeof spec.itemSpacing === 'number' ? spec.itemSpacing : undefined
  return {
    ...(isNewFrame && spec.width === undefined && { stackPrimarySizing: HUG }),
    ...(isNewFrame && spec.height === undefined && { stackCounterSizing: HUG }),
    ...(spec.gridReflowEnabled === undefined && { gridReflowEnabled: true, gridAutoTracks }),
    ...(gap !== undefined && spec.gridRowGap === undefined && { gridRowGap: gap }),
    ...(gap !== undefined && spec.gridColumnGap === undefined && { gridColumnGap: gap }),
  }
}

/** Returns new cells for the layers whose column or row is removed from a grid. */
export function movesFromRemovedTracks(
  { engine }: Pick<ToolEnv['ed'], 'engine'>,
  grid: NodeRecord,
  written: WrittenFields,
): { refs: string[]; fields: WrittenFields }[] {
  if (grid.stackMode !== 'GRID') return []
  return (['columns', 'rows'] as const).flatMap((axis) => {
    const left = tracksOf({ ...grid, ...written } as NodeRecord, axis).length
    if (left >= tracksOf(grid, axis).length) return []
    const { childIds = [] } = engine.readNode(grid.guid, { fields: [], childIds: true }) ?? {}
    const items = engine.readNodes(childIds).map((node) => ({ guid: node.guid, node }))
    return setTrackCount(grid, axis, left, sessionForNewTracks(grid.guid), items).items.map(
      ({ guid, fields }) => ({
        refs: [guid],
        fields: fields as WrittenFields,
      }),
    )
  })
}
