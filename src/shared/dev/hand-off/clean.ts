import { parseGuid } from '../../schema/index.ts'
import { StoreError } from '../../store/index.ts'

/** What was typed as one line; null when nothing is left. */
export const oneLine = (value: unknown, most: number): string | null =>
  (typeof value === 'string' && value.replace(/\s+/g, ' ').trim().slice(0, most).trim()) || null

export function cleanNodeId(value: unknown): string {
  try {
    parseGuid(value as string)
    return value as string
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
