// Distinguishes changes that users made on purpose from automatic ones, such as saving an edit's time, resizing a group
// to fit its layers or moving neighbours in auto layout. Automatic changes must never cause a conflict.
import type { NodeTable } from '../document/index.ts'
import { isAutoLayoutMode, isSizedByContent } from '../document/layer-kinds.ts'
import { type Axis, type SizingNode, sizingOf } from '../geometry/sizing.ts'
import { ASSET_BOOKKEEPING } from '../schema/index.ts'
import type { NodeChanges } from './differences.ts'
import { parentKeyOf } from './merged-document.ts'

/** Fields that only record who edited a layer and when. */
export const EDIT_INFO_FIELDS: ReadonlySet<string> = new Set(['editInfo', 'editScopeInfo'])

/** Whether only the information about the last edit changed, for example because a user undid a change. */
export const isOnlyEditInfoChanged = ({ phase, fields, items }: NodeChanges): boolean =>
  phase === 'updated' && items.length === 0 && fields.every(({ field }) => EDIT_INFO_FIELDS.has(field))

/** Whether a field is written automatically when a library is published. This always happens in the main file. */
export const isPublishingField = (field: string): boolean =>
  ASSET_BOOKKEEPING.has(field) || field === 'thumbnailInfo'

/** Returns a function that says for each changed field whether a user changed it on purpose. */
export function createIntentionalFieldFilter(
  table: NodeTable,
  delta: NodeChanges,
): (field: string) => boolean {
  const node = table.nodes.get(delta.key)
  const parent = parentKeyOf(node)
  const around = parent === undefined ? undefined : table.nodes.get(parent)
  const isPlacedByRow = isAutoLayoutMode(around?.stackMode) && node?.stackPositioning !== 'ABSOLUTE'
  const isFitted = node !== undefined && isSizedByContent(node)
  const resized = delta.fields.find(({ field }) => field === 'size')
  const isRefitted = isFitted && resized !== undefined
  // a fixed size was set by a user; other sizes follow from the text, the content or the parent
  const isMeantOn = (axis: Axis) =>
    sizingOf(node as SizingNode, around as SizingNode | undefined, axis) === 'FIXED' &&
    sizeOnAxis(resized!.before, axis) !== sizeOnAxis(resized!.after, axis)
  return (field) => {
    if (EDIT_INFO_FIELDS.has(field) || isPublishingField(field)) return false
    if (field === 'transform') return !isPlacedByRow && !isRefitted
    return field !== 'size' || !node || (!isFitted && (['x', 'y'] as const).some(isMeantOn))
  }
}

const sizeOnAxis = (size: unknown, axis: Axis) => (size as { x?: number; y?: number })[axis]

/** Whether a user created or changed the node on purpose. */
export function isIntentionalChange(table: NodeTable, delta: NodeChanges): boolean {
  if (delta.phase !== 'updated') return delta.phase === 'created'
  const isMeant = createIntentionalFieldFilter(table, delta)
  return delta.items.length > 0 || delta.fields.some(({ field }) => isMeant(field))
}
