import { STANDING_FIELDS } from '../../src/shared/components/overrides.ts'
import { isComponentSet } from '../../src/shared/document/layer-kinds.ts'
import type { DocNode } from '../doc/node.ts'
import { toValidFields } from '../doc/record-values.ts'
import type { NodeChange } from '../layer.ts'
import { newInstanceFields } from './commands/instances.ts'

const POSITION_FIELDS = [...STANDING_FIELDS, 'transform', 'locked', 'mask', 'maskType'] as const

/**
 * Returns the fields of an instance to create instead of a copy of a component, because a second component would have
 * no instances. Returns null for a variant that is copied within its component set, where the copy becomes a new
 * variant.
 */
export function instanceFieldsInsteadOfCopy(
  main: DocNode,
  newParent: DocNode | null,
): Partial<NodeChange> | null {
  if (main.rec.type !== 'SYMBOL' || (newParent === main.parent && isComponentSet(main.parent))) return null
  const place = Object.fromEntries(POSITION_FIELDS.map((field) => [field, main.rec[field]]))
  return toValidFields({ ...place, ...newInstanceFields(main) }) as Partial<NodeChange>
}
