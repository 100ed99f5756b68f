import { BlobPool, deepEqual, MessageBlobs, mapBlobIndices } from '../../src/shared/document/index.ts'
import {
  decodeMessage,
  type GUID as Guid,
  guidKey,
  type Message,
  MODEL,
  type NodeChange,
  parseGuid,
} from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import { encodeChange } from '../doc/message.ts'
import { AFTER, BEFORE, CORNER, CompactEdits, FIELD, GUID, LAID, ROW } from './compact-edits.ts'
import type { Edits, FormerParent, NodeEdit, PageTransform } from './node-edits.ts'
import type { Step } from './steps.ts'

/** Increase this if saved undo steps are encoded differently. Histories with another version are dropped. */
const HISTORY_FORMAT_VERSION = 2
/**
 * Maximum size of the saved steps, in bytes. Older steps are left out. Whenever the user pauses for a second, the page
 * copies all these bytes twice, which takes a millisecond per MB.
 */
const MAX_SAVED_BYTES = 4 << 20
/**
 * Maximum size of the newest step, in bytes. Up to this size, it is saved even if it is larger than `MAX_SAVED_BYTES`.
 */
const MAX_NEWEST_STEP_BYTES = 32 << 20

/** The parts of a saved step that its undo and redo messages can't contain. */
interface SavedStepHead extends Omit<Step, 'edits'> {
  /**
   * The ancestors of removed layers (`NodeEdit.ancestors`), by the layer's id. Omitted if the step removed the layer's
   * parent too, as they can then be found through the parent.
   */
  ancestors: Record<string, readonly string[]>
  /**
   * The values of `NodeEdit.laid` and `NodeEdit.corner`. Consecutive edits with the same values share an entry, which
   * begins with the number of these edits.
   */
  laid: [count: number, fields?: string[] | null, corner?: PageTransform][]
  shift: Record<string, { x: number; y: number }>
  still?: Record<string, NodeEdit['still']>
  /** The values of `NodeEdit.left`, by the id of the group or other parent that the layers have left. */
  left?: Record<string, FormerParent>
}

const fieldsByName = MODEL.definition('NodeChange').byName
const fieldsById = MODEL.definition('NodeChange').byId

/**
 * Encodes the newest undo and redo steps, for saving them with the file. Each step consists of a head and two messages,
 * one to undo the step and one to redo it. `changedByOthers` are the ids of layers that other users have changed. If
 * such layers occur in the saved steps, their ids are added at the end.
 */
export function encodeUndoHistory(
  doc: Doc,
  undoSteps: readonly Step[],
  redoSteps: readonly Step[],
  changedByOthers: ReadonlySet<string>,
): Uint8Array {
  const parts: Uint8Array[] = []
  const theirsHere = new Set<string>()
  for (const [list, back] of [
    [undoSteps, 0],
    [redoSteps, 1],
  ] as const)
    for (let i = list.length - 1, size = 0; i >= 0; i--) {
      const { edits } = list[i]!
      const sections = [Uint8Array.of(back), ...encodeStep(doc, list[i]!)]
      size += totalBytesOf(sections)
      if (size > (i === list.length - 1 ? MAX_NEWEST_STEP_BYTES : MAX_SAVED_BYTES)) break
      parts.push(...sections)
      // `edits.whole` is enough here: `changedByOthers` matters only for layers that a step created, and these are
      // always in `whole`
      if (changedByOthers.size)
        for (const key of edits.whole.keys()) if (changedByOthers.has(key)) theirsHere.add(key)
    }
  if (theirsHere.size) parts.push(new TextEncoder().encode(JSON.stringify([...theirsHere])))
  const result = new Uint8Array(totalBytesOf(parts) + 1)
  const view = new DataView(result.buffer)
  result[0] = HISTORY_FORMAT_VERSION
  let at = 1
  for (const part of parts) {
    view.setUint32(at, part.length, true)
    result.set(part, at + 4)
    at += part.length + 4
  }
  return result
}

const totalBytesOf = (sections: readonly Uint8Array[]) =>
  sections.reduce((sum, section) => sum + section.length + 4, 0)

/**
 * Encodes steps in advance, so that `encodeUndoHistory` takes less time. Stops at the time `deadline`, but encodes at
 * least one step. Returns whether any are left.
 */
export function encodeStepsInAdvance(
  doc: Doc,
  lists: readonly (readonly Step[])[],
  deadline: number,
): boolean {
  let late = false
  for (const steps of lists)
    for (let i = steps.length - 1, size = 0; i >= 0 && size < MAX_SAVED_BYTES; i--) {
      const step = steps[i]!
      const known = encodedSteps.has(step.edits)
      if (late && !known) return true
      size += totalBytesOf(encodeStep(doc, step))
      late ||= !known && performance.now() >= deadline
      // steps beyond the maximum size won't be saved, so their bytes are dropped
      if (size >= MAX_SAVED_BYTES) for (i--; i >= 0 && encodedSteps.delete(steps[i]!.edits); i--);
    }
  return false
}

/**
 * The encoded parts of steps, by their edits. Whenever a step is continued, undone or redone, it gets a new
 * `CompactEdits` object, so these bytes never become outdated.
 */
const encodedSteps = new WeakMap<CompactEdits, Uint8Array[]>()

/** The undo and redo messages of a step whose head isn't encoded yet. */
type EncodedMessages = [back: Uint8Array, forth: Uint8Array]
/** Encoded messages by the edits of their step, until the step's head is encoded as well. */
const encodedMessages = new WeakMap<CompactEdits, EncodedMessages>()

/**
 * Returns the edits of an undo, if possible with messages that are encoded already. If the undone step only created or
 * removed layers, both edits contain the same records in opposite roles. The step's encoded messages are then swapped
 * and reused.
 */
export function reuseEncodedMessages(originalEdits: CompactEdits, reverseEdits: CompactEdits): CompactEdits {
  if (
    originalEdits.rows.length ||
    reverseEdits.rows.length ||
    originalEdits.whole.size !== reverseEdits.whole.size
  )
    return reverseEdits
  const whole: Edits = new Map()
  for (const [key, { created, removed }] of originalEdits.whole) {
    const back = reverseEdits.whole.get(key)
    const isTurned = back && (created || removed) && back.removed === created && back.created === removed
    if (!isTurned) return reverseEdits
    whole.set(key, back)
  }
  const turned = new CompactEdits(whole)
  const [, back, forth] = encodedSteps.get(originalEdits) ?? []
  if (back && forth) encodedMessages.set(turned, [forth, back])
  return turned
}

function encodeStep(doc: Doc, { edits, ...rest }: Step): Uint8Array[] {
  const known = encodedSteps.get(edits)
  if (known) return known
  const { whole, rows } = edits
  const head = { ...rest, ancestors: {}, laid: [], shift: {}, still: {}, left: {} } as Required<SavedStepHead>
  const noteLaid = (fields: string[] | null = null, corner?: PageTransform) => {
    const last = head.laid.at(-1)
    // in a merged step, the parent's position can differ from edit to edit, as another user may have moved the parent
    // in between
    if (last && deepEqual(last[2], corner) && (last[1] ?? null) === fields) last[0]++
    else head.laid.push(corner ? [1, fields, corner] : fields ? [1, fields] : [1])
  }
  for (const [key, edit] of whole) {
    const { ancestors, laid, shift, still, corner, left } = edit
    const around = ancestors && oldParentIdOf(edit)
    const isTold = around && around === ancestors[0] && whole.get(around)?.removed
    if (ancestors && !isTold) head.ancestors[key] = ancestors
    if (shift) head.shift[key] = shift
    if (still) head.still[key] = still
    if (left) head.left[oldParentIdOf(edit)!] = left
    noteLaid(laid, corner)
  }
  for (let at = 0; at < rows.length; at += ROW)
    if (rows[at + GUID] !== rows[at + GUID - ROW])
      noteLaid(rows[at + LAID] as string[] | undefined, rows[at + CORNER] as PageTransform | undefined)
  const sides = encodedMessages.get(edits) ?? [
    encodeStepValues(doc, edits, 'before'),
    encodeStepValues(doc, edits, 'after'),
  ]
  const sections = [new TextEncoder().encode(JSON.stringify(head)), ...sides]
  encodedMessages.delete(edits)
  encodedSteps.set(edits, sections)
  return sections
}

/**
 * Decodes the steps that `encodeUndoHistory` has encoded. Returns null if the data is damaged or has another version.
 */
export function decodeUndoHistory(
  doc: Doc,
  bytes: Uint8Array,
): { undo: Step[]; redo: Step[]; theirs: string[] } | null {
  if (bytes[0] !== HISTORY_FORMAT_VERSION) return null
  const sections: Uint8Array[] = []
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  for (let at = 1; at < bytes.length; ) {
    if (at + 4 > bytes.length) return null
    const length = view.getUint32(at, true)
    if (at + 4 + length > bytes.length) return null
    sections.push(bytes.subarray(at + 4, at + 4 + length))
    at += length + 4
  }
  const lists: [Step[], Step[]] = [[], []]
  let theirs: string[] = []
  try {
    if (sections.length % 4) theirs = JSON.parse(new TextDecoder().decode(sections.pop()))
    for (let i = 0; i + 3 < sections.length; i += 4) {
      const {
        ancestors,
        laid,
        shift,
        still = {},
        left = {},
        page,
        // steps that were stored by former versions of the application have no `pageAfter`, so the page before the step
        // is used
        pageAfter = page,
        ...rest
      } = JSON.parse(new TextDecoder().decode(sections[i + 1])) as SavedStepHead
      const edits = editsFromMessages(doc, decodeMessage(sections[i + 2]!), decodeMessage(sections[i + 3]!))
      const each = edits.entries()
      for (const [count, fields, corner] of laid)
        for (let k = 0; k < count; k++) {
          const [key, edit] = each.next().value!
          if (ancestors[key]) edit.ancestors = ancestors[key]
          if (fields) edit.laid = fields
          if (corner) edit.corner = corner
          if (shift[key]) edit.shift = shift[key]
          if (still[key]) edit.still = still[key]
          const group = left[oldParentIdOf(edit) ?? '']
          if (group) edit.left = group
        }
      for (const edit of edits.values())
        if (edit.removed) edit.ancestors ??= findRemovedAncestors(edits, edit)
      lists[sections[i]![0] ? 1 : 0].unshift({ ...rest, page, pageAfter, edits: new CompactEdits(edits) })
    }
  } catch {
    return null
  }
  return { undo: lists[0], redo: lists[1], theirs }
}

/**
 * Returns the id of a layer's parent before the step. Undefined if the step neither removed the layer nor changed its
 * parent.
 */
function oldParentIdOf({ removed, before }: NodeEdit): string | undefined {
  const { parentIndex } = removed ?? before ?? {}
  return parentIndex && guidKey(parentIndex.guid)
}

/**
 * Returns the ids of a removed layer's former ancestors, nearest first. Ancestors that the same step removed are found
 * in `edits`.
 */
function findRemovedAncestors(edits: Edits, edit: NodeEdit): readonly string[] {
  const keys = new Set<string>()
  let at: NodeEdit | undefined = edit
  while (at && !at.ancestors) {
    const key = oldParentIdOf(at)
    if (!key || keys.has(key)) break
    keys.add(key)
    at = edits.get(key)
  }
  return [...keys, ...(at?.ancestors ?? [])]
}

/** Encodes a message that sets everything the step changed to its state before or after the step. */
function encodeStepValues(doc: Doc, edits: CompactEdits, side: 'before' | 'after'): Uint8Array {
  const { whole, rows } = edits
  const dense = new MessageBlobs(doc.blobs)
  const nodeChanges: NodeChange[] = []
  whole.forEach((edit, key) => {
    const guid = (edit.removed ?? edit.created)?.guid ?? parseGuid(key)
    const rec = side === 'before' ? edit.removed : edit.created
    if (rec) nodeChanges.push(mapBlobIndices(MODEL, { ...rec, guid, phase: 'CREATED' }, dense.index))
    else if (edit.created || edit.removed) nodeChanges.push({ guid, phase: 'REMOVED' })
    else {
      const change: NodeChange = { guid }
      for (const field in edit[side])
        addFieldToChange(change, field, edit[side][field as keyof NodeChange], dense)
      nodeChanges.push(change)
    }
  })
  const place = side === 'before' ? BEFORE : AFTER
  let change: NodeChange = {}
  for (let at = 0; at < rows.length; at += ROW) {
    const guid = rows[at + GUID] as Guid
    if (change.guid !== guid) nodeChanges.push((change = { guid }))
    addFieldToChange(change, rows[at + FIELD] as string, edits.valueAt(at, place), dense)
  }
  return encodeChange({
    type: 'NODE_CHANGES',
    sessionID: doc.sessionID,
    ackID: 0,
    nodeChanges,
    blobs: dense.blobs,
  })
}

/**
 * Adds a field to a change, or clears it if it has no value. Most values are positions, sizes and numbers, which can be
 * copied directly because they don't refer to blobs.
 */
function addFieldToChange(change: NodeChange, field: string, value: unknown, blobs: MessageBlobs) {
  if (value == null) (change.clearedFields ??= []).push(fieldsByName.get(field)!.value)
  else if (typeof value !== 'object' || field === 'transform' || field === 'size')
    (change as Record<string, unknown>)[field] = value
  else Object.assign(change, mapBlobIndices(MODEL, { [field]: value }, blobs.index))
}

/** Reconstructs the edits of a saved step from its undo and redo messages. */
function editsFromMessages(doc: Doc, undoMessage: Message, redoMessage: Message): Edits {
  const pooled = (message: Message) => {
    const pool = BlobPool.fromItems((message.blobs ?? []).map(({ bytes }) => bytes ?? new Uint8Array()))
    return (message.nodeChanges ?? []).map((change) => {
      const had = doc.blobs.size
      const add = (index: number) => doc.addBlob(pool.get(index) ?? new Uint8Array())
      const rebased = mapBlobIndices(MODEL, change, add)
      doc.letPathShapeExpire(rebased, had)
      return rebased
    })
  }
  const later = pooled(redoMessage)
  const edits: Edits = new Map()
  for (const [i, before] of pooled(undoMessage).entries()) {
    const after = later[i]!
    const key = `${before.guid!.sessionID}:${before.guid!.localID}`
    const edit: NodeEdit = {}
    if (after.phase === 'CREATED') edit.created = withoutPhase(after)
    else if (before.phase === 'CREATED') edit.removed = withoutPhase(before)
    else {
      edit.before = changedFieldsOf(before)
      edit.after = changedFieldsOf(after)
    }
    edits.set(key, edit)
  }
  return edits
}

function withoutPhase({ phase, ...rec }: NodeChange): NodeChange {
  return rec
}

function changedFieldsOf({ guid, phase, clearedFields, ...fields }: NodeChange): Partial<NodeChange> {
  const result: Record<string, unknown> = { ...fields }
  for (const id of clearedFields ?? []) result[fieldsById.get(id)!.name] = undefined
  return result as Partial<NodeChange>
}
