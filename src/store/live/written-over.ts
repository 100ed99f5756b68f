import { itemAt, sameValue, touchedBy } from '../../shared/document/index.ts'
import {
  DERIVED,
  decodeMessage,
  type GuidText,
  guidKey,
  type Message,
  type NodeChange,
} from '../../shared/schema/index.ts'
import type { Waiting } from './waiting.ts'

/** What follows from the rest, and where layers lie: whoever moved one last is seen to have done so. */
const SLIGHT: ReadonlySet<string> = new Set([
  'parentIndex',
  'transform',
  'size',
  'name',
  'editInfo',
  ...DERIVED,
])

/**
 * Whether nobody will see what a colleague did, since changes that wait here set the same otherwise, or remove its layer.
 * What both write in a text isn't asked for.
 */
export function writesOver(waiting: Waiting, { nodeChanges = [], ...theirs }: Message): boolean {
  const { own } = waiting.given()
  const { removed } = waiting.treeTouched()
  const changed = { ...theirs, nodeChanges: nodeChanges.filter(({ phase }) => !phase) }
  for (const [key, fields] of touchedBy(changed)) {
    const set = [...fields].filter((item) => !SLIGHT.has(item.split('#', 1)[0]!))
    if (set.length > 0 && removed.has(key)) return true
    const met = set.filter((item) => own.get(key)?.has(item))
    if (met.length === 0) continue
    const mine = waiting.parts().map(({ message }) => decodeMessage(message))
    if (met.some((item) => !sameValue(valueIn([changed], key, item), valueIn(mine, key, item)))) return true
  }
  return false
}

/** What the last of these messages to say so gives a field, or an item of one. */
function valueIn(messages: readonly Message[], key: GuidText, item: string): unknown {
  const [field = ''] = item.split('#', 1)
  const isSet = (change: NodeChange) => guidKey(change.guid!) === key && field in change
  const change = messages.flatMap(({ nodeChanges = [] }) => nodeChanges.filter(isSet)).at(-1)
  const value = change?.[field as keyof NodeChange]
  return field === item ? value : itemAt(field, value, item.slice(field.length + 1))
}
