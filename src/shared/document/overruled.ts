// Two people give a layer another colour at the same moment, and one of them counts. Undo of that one's change has to bring
// the other colour, which nobody but this copy's journal can tell then: its own change left it out.
import {
  decodeMessage,
  encodeMessage,
  type GuidText,
  guidKey,
  type Message,
  MODEL,
  type NodeChange,
  nodeFieldName,
  type Overruled,
  parseGuid,
} from '../schema/index.ts'
import { isRepeat } from './intents.ts'
import { laidIn } from './laid.ts'
import { shapeOf } from './lists.ts'
import { fieldsOfChange } from './pending.ts'
import { rebaseBlobIndices } from './values.ts'

/** By layer, what changes made of its fields first. */
export type Firsts = Map<GuidText, NodeChange>

const APART: ReadonlySet<string> = new Set(['guid', 'phase', 'type', 'parentIndex', 'editInfo'])

/** Whether a field has one value that stands by itself: of lists and texts each item is merged. */
const isAlone = (field: string): boolean => !APART.has(field) && !shapeOf(field)

/** Whether a value names bytes that its message brings, as shapes do. */
function namesBytes(field: string, value: unknown): boolean {
  let names = false
  rebaseBlobIndices(MODEL, { [field]: value }, (index) => {
    names = true
    return index
  })
  return names
}

/** Whether all that a step gave a layer can be told by itself: a size says nothing without the shape that has it. */
export const standAlone = (values: Partial<NodeChange>): boolean =>
  Object.entries(values).every(([field, value]) => isAlone(field) && !namesBytes(field, value))

/** As much of a change as sets or clears such fields. */
function only(change: NodeChange, isMeant: (field: string) => boolean): NodeChange {
  const clearedFields = change.clearedFields?.filter((id) => isMeant(nodeFieldName(id) ?? ''))
  const given = Object.entries(change).filter(([name]) => name !== 'clearedFields' && isMeant(name))
  return { guid: change.guid, ...Object.fromEntries(given), ...(clearedFields?.length && { clearedFields }) }
}

/** What a message decides of layers that are there, but for what only layout did. What it repeats was decided before. */
function decided(message: Message): [GuidText, NodeChange][] {
  if (isRepeat(message)) return []
  const laid = laidIn(message)
  return (message.nodeChanges ?? []).flatMap((change): [GuidText, NodeChange][] => {
    const { guid, phase, parentIndex } = change
    if (!guid || phase) return []
    const key = guidKey(guid)
    const { fields, fit } = laid.get(key) ?? {}
    // in something else, or in a group that begins elsewhere, the same numbers mean another place
    const isPlace = (field: string) => field === 'transform' && !!(parentIndex || fit)
    const isLeftOut = (field: string) => !!fields?.includes(field) || isPlace(field)
    const isOwn = (field: string) =>
      isAlone(field) && !isLeftOut(field) && !namesBytes(field, change[field as keyof NodeChange])
    const own = only(change, isOwn)
    return fieldsOfChange(own).length > 0 ? [[key, own]] : []
  })
}

/** Adds what a later change gives to fields that none before it had. */
export function addFirsts(firsts: Firsts, message: Message): Firsts {
  for (const [key, change] of decided(message)) {
    const { clearedFields = [], ...known } = firsts.get(key) ?? {}
    const names = new Set(fieldsOfChange({ ...known, clearedFields }))
    const { clearedFields: cleared = [], ...more } = only(change, (field) => !names.has(field))
    firsts.set(key, { ...known, ...more, clearedFields: [...clearedFields, ...cleared] })
  }
  return firsts
}

/** The layers that a message removes, and doesn't make anew as another kind. */
export function removedIn({ nodeChanges = [] }: Message): Set<GuidText> {
  const gone = new Set<GuidText>()
  for (const { guid, phase } of nodeChanges) {
    if (phase === 'REMOVED') gone.add(guidKey(guid!))
    else if (phase && guid) gone.delete(guidKey(guid))
  }
  return gone
}

/**
 * `left` of a colleague's change, which tells as well what this copy's waiting changes write over: the values of which they
 * give others first, and what they remove, too. `rehoused` are new layers for which merging found another place than the
 * colleague's.
 */
export function withOverruled(
  left: Uint8Array | undefined,
  theirs: Uint8Array,
  firsts: () => Firsts,
  rehoused: ReadonlySet<GuidText> = new Set(),
): Uint8Array | undefined {
  if (left === theirs && rehoused.size === 0) return left
  const whole = decodeMessage(theirs)
  const message: Message = left
    ? decodeMessage(left)
    : { ...whole, nodeChanges: [], itemChanges: [], blobs: [] }
  const waiting = firsts()
  const overruled: Overruled[] = decided(whole).flatMap(([key, change]) => {
    const first = waiting.get(key)
    if (!first) return []
    const names = new Set(fieldsOfChange(first))
    const both = new Set(fieldsOfChange(change).filter((field) => names.has(field)))
    const isBoth = (field: string) => both.has(field)
    return both.size > 0 ? { theirs: only(change, isBoth), ours: only(first, isBoth) } : []
  })
  const stillRemoved = removedIn(message)
  for (const key of removedIn(whole))
    if (!stillRemoved.has(key)) overruled.push({ theirs: { guid: parseGuid(key), phase: 'REMOVED' } })
  for (const { guid, phase, parentIndex, transform } of whole.nodeChanges ?? [])
    if (phase === 'CREATED' && guid && rehoused.has(guidKey(guid)))
      overruled.push({ theirs: { guid, parentIndex, transform } })
  if (overruled.length === 0) return left
  return encodeMessage({ ...message, overruled: [...(message.overruled ?? []), ...overruled] })
}
