import { isInner } from '../../document/kinds.ts'
import { parseGuid } from '../../schema/index.ts'
import { StoreError } from '../../store/index.ts'

/** What was typed as one line; null when nothing is left. */
export const oneLine = (value: unknown, most: number): string | null =>
  (typeof value === 'string' && value.replace(/\s+/g, ' ').trim().slice(0, most).trim()) || null

/** A layer's id; one that an instance shows has the ids of the layers on the way to it: "I1:2;3:4". */
export function cleanNodeId(value: unknown): string {
  const id = typeof value === 'string' ? value : ''
  const parts = isInner(id) ? id.slice(1).split(';') : [id]
  try {
    parts.forEach(parseGuid)
    return id
  } catch {
    throw new StoreError('invalid', 'bad node id')
  }
}

/** Null asks for all layers. */
export function cleanNodeIds(value: unknown): string[] | null {
  if (value == null) return null
  if (!Array.isArray(value)) throw new StoreError('invalid', 'nodeIds is a list of node ids')
  return value.map(cleanNodeId)
}
