import { isIdInsideInstance } from '../../document/layer-kinds.ts'
import { parseGuid } from '../../schema/index.ts'
import { StoreError } from '../../store/index.ts'

/**
 * Converts a value to a single line of at most `maxLength` characters. Returns null if it isn't a text or if nothing is
 * left.
 */
export const toSingleLine = (value: unknown, maxLength: number): string | null =>
  (typeof value === 'string' && value.replace(/\s+/g, ' ').trim().slice(0, maxLength).trim()) || null

/**
 * Checks the id of a layer. For a layer inside an instance, the id consists of those of all layers on the path to it,
 * as in "I1:2;3:4".
 */
export function validateNodeId(value: unknown): string {
  const id = typeof value === 'string' ? value : ''
  const parts = isIdInsideInstance(id) ? id.slice(1).split(';') : [id]
  try {
    parts.forEach(parseGuid)
    return id
  } catch {
    throw new StoreError('invalid', 'bad node id')
  }
}

/** Checks a list of layer ids. Null means all layers. */
export function validateNodeIds(value: unknown): string[] | null {
  if (value == null) return null
  if (!Array.isArray(value)) throw new StoreError('invalid', 'nodeIds is a list of node ids')
  return value.map(validateNodeId)
}
