// Not every difference is somebody's work: saving an edit's time, fitting a group around its layers or moving the
// neighbours in a row happens by itself, and must never make a conflict.
import type { NodeTable } from '../document/index.ts'
import { isFlow, isSizedByContent } from '../document/kinds.ts'
import { type Axis, type SizingNode, sizingOf } from '../geometry/sizing.ts'
import { ASSET_BOOKKEEPING } from '../schema/index.ts'
import type { NodeDelta } from './differences.ts'
import { parentOf } from './merged-table.ts'

/** Fields that only record an edit. */
export const EDIT_STAMPS: ReadonlySet<string> = new Set(['editInfo', 'editScopeInfo'])

/** Nothing happened but that an edit's time was noted, as when somebody changed a thing and changed it back. */
export const isOnlyStamped = ({ phase, fields, items }: NodeDelta): boolean =>
  phase === 'updated' && items.length === 0 && fields.every(({ field }) => EDIT_STAMPS.has(field))

/** Publishing writes these, on the main file. */
export const isBookkeeping = (field: string): boolean =>
  ASSET_BOOKKEEPING.has(field) || field === 'thumbnailInfo'

/** Tells of a node's changed fields which ones somebody meant to change. */
export function meantFields(table: NodeTable, delta: NodeDelta): (field: string) => boolean {
  const node = table.nodes.get(delta.key)
  const parent = parentOf(node)
  const around = parent === undefined ? undefined : table.nodes.get(parent)
  const isPlacedByRow = isFlow(around?.stackMode) && node?.stackPositioning !== 'ABSOLUTE'
  const isFitted = node !== undefined && isSizedByContent(node)
  const resized = delta.fields.find(({ field }) => field === 'size')
  const isRefitted = isFitted && resized !== undefined
  // a text grows with its words, a button with its label, a row's layer with the row
  const isMeantOn = (axis: Axis) =>
    sizingOf(node as SizingNode, around as SizingNode | undefined, axis) === 'FIXED' &&
    sideOf(resized!.before, axis) !== sideOf(resized!.after, axis)
  return (field) => {
    if (EDIT_STAMPS.has(field) || isBookkeeping(field)) return false
    if (field === 'transform') return !isPlacedByRow && !isRefitted
    return field !== 'size' || !node || (!isFitted && (['x', 'y'] as const).some(isMeantOn))
  }
}

const sideOf = (size: unknown, axis: Axis) => (size as { x?: number; y?: number })[axis]

/** Whether somebody worked on the node. */
export function isWork(table: NodeTable, delta: NodeDelta): boolean {
  if (delta.phase !== 'updated') return delta.phase === 'created'
  const isMeant = meantFields(table, delta)
  return delta.items.length > 0 || delta.fields.some(({ field }) => isMeant(field))
}
