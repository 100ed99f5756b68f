// Not every difference is somebody's work: saving an edit's time, fitting a group around its layers or moving the
// neighbours in a row happens by itself, and must never make a conflict.
import type { NodeTable } from '../document/index.ts'
import { isFlow, isSizedByContent } from '../document/kinds.ts'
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
  const isRefitted = isFitted && delta.fields.some(({ field }) => field === 'size')
  return (field) => {
    if (EDIT_STAMPS.has(field) || isBookkeeping(field)) return false
    if (field === 'transform') return !isPlacedByRow && !isRefitted
    return field !== 'size' || !isFitted
  }
}

/** Whether somebody worked on the node. */
export function isWork(table: NodeTable, delta: NodeDelta): boolean {
  if (delta.phase !== 'updated') return delta.phase === 'created'
  const isMeant = meantFields(table, delta)
  return delta.items.length > 0 || delta.fields.some(({ field }) => isMeant(field))
}
