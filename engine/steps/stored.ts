/*
 * Packs undo and redo steps into one byte array and unpacks them into steps again. Each step takes
 * four sections, each behind its length: which list it belongs to, a JSON head, and two messages
 * with its layers before and after. Reading relies on that order, and on both messages listing the
 * layers in the same order, as they are paired by index. Blobs travel inside the messages, so
 * reading adds them to the document and renumbers the references.
 */
import { BlobPool, DenseBlobs, rebaseBlobIndices } from '../../src/shared/document/index.ts'
import {
  decodeMessage,
  encodeMessage,
  type GUID,
  type Message,
  MODEL,
  type NodeChange,
  parseGuid,
} from '../../src/shared/schema/index.ts'
import type { Doc } from '../doc/doc.ts'
import type { Edits, NodeEdit } from './change.ts'
import { KeptEdits } from './kept.ts'
import type { Step } from './steps.ts'

/**
 * Goes out as the first byte and is compared before anything else is read, so it has to change
 * with the layout of the sections.
 */
const VERSION = 1
/** Older steps are left out beyond this size. */
export const MOST_BYTES = 32 << 20

/** What of a step no message can hold. */
interface Head extends Omit<Step, 'edits'> {
  /**
   * These are keyed like the edits and have entries only where an edit has the value. Reading puts
   * them back on the edits that come out of the two messages.
   */
  ancestors: Record<string, string[]>
  laid: Record<string, string[]>
  shift: Record<string, { x: number; y: number }>
}

const fieldsByName = MODEL.def('NodeChange').byName
const fieldsById = MODEL.def('NodeChange').byId

/** The newest steps as bytes: a head and two messages each, one that takes the step back and one that repeats it. */
export function encodeHistory(doc: Doc, undo: readonly Step[], redo: readonly Step[]): Uint8Array {
  const parts: Uint8Array[] = []
  let size = 0
  // Both lists share one size limit and undo goes first, so a long undo list leaves less room for
  // redo.
  for (const [list, back] of [
    [undo, 0],
    [redo, 1],
  ] as const)
    for (const step of [...list].reverse()) {
      const sections = [Uint8Array.of(back), ...encodeStep(doc, step)]
      // Four bytes hold the length of each section, so the single byte that names the list counts
      // as 5.
      const bytes = sections.reduce((sum, section) => sum + section.length + 4, 0)
      // Ends this list at the first step that doesn't fit, as a smaller, older one behind it would
      // leave a gap in the chain. The redo list is still tried with the room that is left.
      if (size + bytes > MOST_BYTES) break
      size += bytes
      parts.push(...sections)
    }
  const result = new Uint8Array(size + 1)
  const view = new DataView(result.buffer)
  result[0] = VERSION
  let at = 1
  for (const part of parts) {
    view.setUint32(at, part.length, true)
    result.set(part, at + 4)
    at += part.length + 4
  }
  return result
}

/** A step that is continued, undone or redone gets new edits, so these stand for all of it. */
const encoded = new WeakMap<KeptEdits, Uint8Array[]>()

function encodeStep(doc: Doc, { edits: kept, ...rest }: Step): Uint8Array[] {
  const known = encoded.get(kept)
  if (known) return known
  const edits = kept.unpack()
  const head: Head = { ...rest, ancestors: {}, laid: {}, shift: {} }
  for (const [key, edit] of edits) {
    if (edit.ancestors) head.ancestors[key] = edit.ancestors
    if (edit.laid) head.laid[key] = edit.laid
    if (edit.shift) head.shift[key] = edit.shift
  }
  const sections = [
    new TextEncoder().encode(JSON.stringify(head)),
    encodeSide(doc, edits, 'before'),
    encodeSide(doc, edits, 'after'),
  ]
  encoded.set(kept, sections)
  return sections
}

/** Null for bytes of another version, or damaged ones. */
export function decodeHistory(doc: Doc, bytes: Uint8Array): { undo: Step[]; redo: Step[] } | null {
  if (bytes[0] !== VERSION) return null
  const sections: Uint8Array[] = []
  // The array may be a view into a larger buffer, so its offset has to go along.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  for (let at = 1; at < bytes.length; ) {
    if (at + 4 > bytes.length) return null
    const length = view.getUint32(at, true)
    // Without this, `subarray` would quietly return a shorter section.
    if (at + 4 + length > bytes.length) return null
    sections.push(bytes.subarray(at + 4, at + 4 + length))
    at += length + 4
  }
  const lists: [Step[], Step[]] = [[], []]
  try {
    for (let i = 0; i + 3 < sections.length; i += 4) {
      const { ancestors, laid, shift, ...rest } = JSON.parse(
        new TextDecoder().decode(sections[i + 1]),
      ) as Head
      const edits = joinSides(doc, decodeMessage(sections[i + 2]!), decodeMessage(sections[i + 3]!))
      for (const [key, edit] of edits) {
        if (ancestors[key]) edit.ancestors = ancestors[key]
        if (laid[key]) edit.laid = laid[key]
        if (shift[key]) edit.shift = shift[key]
      }
      // Steps were written newest first, so each goes to the front: 3, 2, 1 becomes 1, 2, 3 again.
      lists[sections[i]![0] ? 1 : 0].unshift({ ...rest, edits: new KeptEdits(edits) })
    }
  } catch {
    return null
  }
  return { undo: lists[0], redo: lists[1] }
}

/**
 * A deleted layer is whole on the side before and only marked as removed on the side after; for a
 * created one it is the other way round. Of other layers, just the fields in the edit are written.
 */
function encodeSide(doc: Doc, edits: Edits, side: 'before' | 'after'): Uint8Array {
  const dense = new DenseBlobs(doc.blobs)
  const nodeChanges = [...edits].map(([key, edit]): NodeChange => {
    const guid: GUID = parseGuid(key)
    const whole = side === 'before' ? edit.removed : edit.created
    if (whole) return rebaseBlobIndices(MODEL, { ...whole, guid, phase: 'CREATED' }, dense.index)
    if (edit.created || edit.removed) return { guid, phase: 'REMOVED' }
    const change: Record<string, unknown> = { guid }
    // A field without a value would look untouched in the message, so its number is listed here
    // instead.
    const cleared: number[] = []
    for (const [field, value] of Object.entries(edit[side]!))
      if (value != null) change[field] = value
      else cleared.push(fieldsByName.get(field)!.value)
    if (cleared.length) change.clearedFields = cleared
    return rebaseBlobIndices(MODEL, change as NodeChange, dense.index)
  })
  return encodeMessage({
    type: 'NODE_CHANGES',
    sessionID: doc.sessionID,
    ackID: 0,
    nodeChanges,
    blobs: dense.blobs,
  })
}

/**
 * Blob indices count within their own message, so each blob is added to the document and the
 * reference gets its new index.
 */
function joinSides(doc: Doc, back: Message, forth: Message): Edits {
  const pooled = (message: Message) => {
    const pool = BlobPool.of((message.blobs ?? []).map(({ bytes }) => bytes ?? new Uint8Array()))
    return (message.nodeChanges ?? []).map((change) =>
      rebaseBlobIndices(MODEL, change, (index) => doc.addBlob(pool.get(index) ?? new Uint8Array())),
    )
  }
  const later = pooled(forth)
  const edits: Edits = new Map()
  for (const [i, before] of pooled(back).entries()) {
    const after = later[i]!
    const key = `${before.guid!.sessionID}:${before.guid!.localID}`
    const edit: NodeEdit = {}
    if (after.phase === 'CREATED') edit.created = whole(after)
    else if (before.phase === 'CREATED') edit.removed = whole(before)
    else {
      edit.before = fieldsOf(before)
      edit.after = fieldsOf(after)
    }
    edits.set(key, edit)
  }
  return edits
}

function whole({ phase, ...rec }: NodeChange): NodeChange {
  return rec
}

/**
 * Cleared fields return as keys that hold undefined. Left out, they would read as unchanged
 * wherever a field is looked up with `in`.
 */
function fieldsOf({ guid, phase, clearedFields, ...fields }: NodeChange): Partial<NodeChange> {
  const result: Record<string, unknown> = { ...fields }
  for (const id of clearedFields ?? []) result[fieldsById.get(id)!.name] = undefined
  return result as Partial<NodeChange>
}
