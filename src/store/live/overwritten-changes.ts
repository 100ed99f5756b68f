import { collectChangedFields, deepEqual, itemAt } from '../../shared/document/index.ts'
import {
  DERIVED,
  decodeMessage,
  type GuidText,
  guidKey,
  type Message,
  type NodeChange,
} from '../../shared/schema/index.ts'
import type { UnacknowledgedChanges } from './unacknowledged-changes.ts'

/**
 * If changes to these fields are overwritten, the user isn't told. They are computed fields, names, and fields that say
 * where a layer is: the last user to move a layer sees where it ends up.
 */
const UNREPORTED_FIELDS: ReadonlySet<string> = new Set([
  'parentIndex',
  'transform',
  'size',
  'name',
  'editInfo',
  ...DERIVED,
])

/**
 * Whether unacknowledged changes make another client's change invisible, because they set a field to another value or
 * delete the layer. Texts don't count, since both sides' typing is merged.
 */
export function isOverwrittenByOwnChanges(
  ownChanges: UnacknowledgedChanges,
  { nodeChanges = [], ...theirs }: Message,
): boolean {
  const { own } = ownChanges.changedFieldsByOrigin()
  const { removed } = ownChanges.layersMovedOrRemoved()
  const changed = { ...theirs, nodeChanges: nodeChanges.filter(({ phase }) => !phase) }
  for (const [key, fields] of collectChangedFields(changed)) {
    const set = [...fields].filter((item) => !UNREPORTED_FIELDS.has(item.split('#', 1)[0]!))
    if (set.length > 0 && removed.has(key)) return true
    const met = set.filter((item) => own.get(key)?.has(item))
    if (met.length === 0) continue
    const mine = ownChanges.parts().map(({ message }) => decodeMessage(message))
    if (met.some((item) => !deepEqual(lastValueOf([changed], key, item), lastValueOf(mine, key, item))))
      return true
  }
  return false
}

/** Returns the last value that messages give to a field, or to an item of a field (`field#fieldOrItem`). */
function lastValueOf(messages: readonly Message[], key: GuidText, fieldOrItem: string): unknown {
  const [field = ''] = fieldOrItem.split('#', 1)
  const isSet = (change: NodeChange) => guidKey(change.guid!) === key && field in change
  const change = messages.flatMap(({ nodeChanges = [] }) => nodeChanges.filter(isSet)).at(-1)
  const value = change?.[field as keyof NodeChange]
  return field === fieldOrItem ? value : itemAt(field, value, fieldOrItem.slice(field.length + 1))
}
