import { isValueWithoutBlobs, readField } from '../../src/shared/document/index.ts'
import {
  type ByteBuffer,
  type GUID as Guid,
  type GuidText,
  guidKey,
  type Matrix,
  type NodeChange,
  type ParentIndex,
  type Vector,
} from '../../src/shared/schema/index.ts'
import type { DocNode } from '../doc/node.ts'
import type { IndexedChangeLog } from '../doc/trace.ts'
import type { NodeChangeLog } from '../hooks.ts'
import {
  ancestorCountOf,
  childrenToPageTransform,
  type Edits,
  editFromLog,
  groupMovedOutOf,
  movesAlignedText,
  togglesAutoLayout,
} from './node-edits.ts'

/**
 * How many edits or fields of a step are measured to estimate its memory use. The remaining ones are assumed to be of
 * the same size.
 */
const MAX_SIZE_SAMPLES = 200

/**
 * The offsets of the values in a row of `CompactEdits.rows`. Each row describes one changed field and consists of `ROW`
 * values.
 */
export const [GUID, FIELD, BEFORE, AFTER, LAID, CORNER, ROW] = [0, 1, 2, 3, 4, 5, 6] as const

/** How many numbers are stored for a layer's old and new position, or for its old and new size. */
const NUMBERS_PER_BOX = 4

/**
 * A layer that a step reordered or moved to another parent. `from` is the old parent, and `into` the new one if it is a
 * different one.
 */
interface MovedInTree {
  key: GuidText
  from: Guid
  into?: Guid
}

/**
 * Marks a row whose old and new position or size are stored as plain numbers in a separate list. This symbol then
 * replaces the value at `BEFORE`, and the value at `AFTER` is the index of the first of these numbers.
 */
const STORED_AS_NUMBERS = Symbol('packed')

/** Whether a transform only moves a layer, without rotating or scaling it. */
const isPureTranslation = ({ m00, m01, m10, m11 }: Matrix) => m00 === 1 && m01 === 0 && m10 === 0 && m11 === 1

/**
 * The edits of a step in an undo history, in a compact form. Most steps are never undone, but a step over a thousand
 * layers would keep ten thousand small objects in memory and slow down garbage collection during all later steps. So
 * changed fields are stored in one flat list, and positions and sizes as plain numbers. `unpack` restores the objects
 * when they are needed.
 */
export class CompactEdits {
  /** The approximate memory use, in bytes. */
  readonly bytes: number
  /** Creates the edits of a step from the change log of its write. */
  static fromLog(changeLog: IndexedChangeLog): CompactEdits {
    const whole: Edits = new Map()
    let [count, boxes] = [0, 0]
    changeLog.forEach((notes, node) => {
      if (needsObjectEdit(notes, node)) return
      for (const field in notes.before) {
        count++
        if (field === 'size' || field === 'transform') boxes++
      }
    })
    // creates the list at its full length, as a growing list would be copied several times
    const rows = new Array<unknown>(count * ROW)
    const numbers = new Array<number>(boxes * NUMBERS_PER_BOX)
    let [at, packed] = [0, 0]
    let plain = true
    let depth = 0
    let parent: DocNode | null = null
    let [around, corner]: [DocNode | null, Matrix | undefined] = [null, undefined]
    changeLog.forEach((notes, node) => {
      if (needsObjectEdit(notes, node)) {
        plain = false
        whole.set(node.key, editFromLog(node, notes, changeLog))
        return
      }
      if (plain && node.parent !== parent) {
        parent = node.parent
        const own = ancestorCountOf(node)
        plain = own >= depth
        depth = own
      }
      const { guid, rec } = node
      const { before, laid } = notes
      if (node.parent !== around) {
        around = node.parent
        corner = around ? childrenToPageTransform(around) : undefined
      }
      for (const field in before) {
        const [was, now] = [readField(before, field), readField(rec, field)]
        rows[at + GUID] = guid
        rows[at + FIELD] = field
        rows[at + LAID] = laid
        rows[at + CORNER] = 'transform' in before ? corner : undefined
        if (was && now && (field === 'size' || (field === 'transform' && arePureTranslations(was, now)))) {
          rows[at + BEFORE] = STORED_AS_NUMBERS
          rows[at + AFTER] = packed
          if (field === 'size') {
            numbers[packed] = (was as Vector).x
            numbers[packed + 1] = (was as Vector).y
            numbers[packed + 2] = (now as Vector).x
            numbers[packed + 3] = (now as Vector).y
          } else {
            numbers[packed] = (was as Matrix).m02
            numbers[packed + 1] = (was as Matrix).m12
            numbers[packed + 2] = (now as Matrix).m02
            numbers[packed + 3] = (now as Matrix).m12
          }
          packed += NUMBERS_PER_BOX
        } else {
          rows[at + BEFORE] = was
          rows[at + AFTER] = now
          plain &&= now != null && field !== 'type' && isValueWithoutBlobs(field, now)
        }
        at += ROW
      }
    })
    numbers.length = packed
    return new CompactEdits(whole, rows, numbers, plain)
  }

  constructor(
    /** Edits that don't fit into rows, such as those of created and removed nodes. */
    readonly whole: Edits,
    /** One row for each changed field. The rows of a node follow each other. */
    readonly rows: readonly unknown[] = [],
    private readonly numbers: readonly number[] = [],
    /**
     * Whether the step only changed positions and simple values of existing layers, and the rows list parents before
     * their children. The step's message can then be encoded directly from the rows (`PlainChange`).
     */
    readonly plain = false,
  ) {
    this.bytes = estimateEditBytes(whole) + estimateRowBytes(rows)
  }

  /** Whether the step wrote no other fields than these. */
  writesOnly(fields: ReadonlySet<string>): boolean {
    // steps that were merged with another one or loaded from storage have all their edits in `whole`
    for (const { before, shift } of this.whole.values()) {
      if (!before || shift) return false
      for (const field in before) if (!fields.has(field)) return false
    }
    const { rows } = this
    for (let at = 0; at < rows.length; at += ROW) if (!fields.has(rows[at + FIELD] as string)) return false
    return true
  }

  /** Returns the old or the new value of the field that is described by the row at index `row`. */
  valueAt(row: number, side: typeof BEFORE | typeof AFTER): unknown {
    const { rows, numbers } = this
    if (rows[row + BEFORE] !== STORED_AS_NUMBERS) return rows[row + side]
    const at = (rows[row + AFTER] as number) + (side === AFTER ? 2 : 0)
    const [x, y] = [numbers[at]!, numbers[at + 1]!]
    return rows[row + FIELD] === 'size' ? { x, y } : { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y }
  }

  /**
   * Encodes the new position or size in a row that stores its values as plain numbers. Returns false for other rows.
   * `fieldId` is the field's number in the schema.
   */
  tryEncodeBox(buffer: ByteBuffer, row: number, fieldId: number): boolean {
    const { rows, numbers } = this
    if (rows[row + BEFORE] !== STORED_AS_NUMBERS) return false
    const at = (rows[row + AFTER] as number) + 2
    buffer.writeUint(fieldId)
    if (rows[row + FIELD] === 'size') {
      buffer.writeFloat(numbers[at]!)
      buffer.writeFloat(numbers[at + 1]!)
      return true
    }
    buffer.writeFloat(1)
    buffer.writeFloat(0)
    buffer.writeFloat(numbers[at]!)
    buffer.writeFloat(0)
    buffer.writeFloat(1)
    buffer.writeFloat(numbers[at + 1]!)
    return true
  }

  changesAnyOf(keys: ReadonlySet<GuidText>): boolean {
    for (const key of this.whole.keys()) if (keys.has(key as GuidText)) return true
    const { rows } = this
    for (let at = 0; at < rows.length; at += ROW) if (keys.has(guidKey(rows[at + GUID] as Guid))) return true
    return false
  }

  #placed: readonly MovedInTree[] | undefined
  /** The layers that the step reordered or moved to another parent. */
  get placed(): readonly MovedInTree[] {
    return (this.#placed ??= this.#findMovedLayers())
  }

  #findMovedLayers(): MovedInTree[] {
    const placed: MovedInTree[] = []
    const note = (key: GuidText, from?: ParentIndex, to?: ParentIndex) => {
      const isSame = !to || (from && sameGuid(from.guid, to.guid))
      if (from) placed.push({ key, from: from.guid, into: isSame ? undefined : to.guid })
    }
    for (const [key, { before, after }] of this.whole) note(key, before?.parentIndex, after?.parentIndex)
    const { rows } = this
    for (let at = 0; at < rows.length; at += ROW)
      if (rows[at + FIELD] === 'parentIndex')
        note(guidKey(rows[at + GUID] as Guid), ...([rows[at + BEFORE], rows[at + AFTER]] as ParentIndex[]))
    return placed
  }

  /** Whether the step moved layers out of this group, or reordered them in it. */
  movesLayersOf(group: Guid): boolean {
    return this.placed.some(({ from }) => sameGuid(from, group))
  }

  /**
   * Returns a copy of the edits in which some fields of a removed layer are replaced. If undo restores the layer, it
   * gets these values.
   */
  withUpdatedRemovedLayer(layerId: string, fields: Partial<NodeChange>): CompactEdits {
    const edit = this.whole.get(layerId)!
    return this.withObjectEdits(
      new Map(this.whole).set(layerId, { ...edit, removed: { ...edit.removed, ...fields } }),
    )
  }

  withObjectEdits(whole: Edits): CompactEdits {
    return new CompactEdits(whole, this.rows, this.numbers, this.plain)
  }

  /** Returns the edits by node id, in a new map that the caller may change. */
  unpack(): Edits {
    const { rows } = this
    const edits: Edits = new Map(this.whole)
    for (let at = 0; at < rows.length; at += ROW) {
      const key = guidKey(rows[at + GUID] as Guid)
      const field = rows[at + FIELD] as string
      let edit = edits.get(key)
      if (!edit) {
        edits.set(key, (edit = { before: {}, after: {} }))
        if (rows[at + LAID]) edit.laid = rows[at + LAID] as string[]
        if (rows[at + CORNER]) edit.corner = rows[at + CORNER] as Matrix
      }
      ;(edit.before as Record<string, unknown>)[field] = this.valueAt(at, BEFORE)
      ;(edit.after as Record<string, unknown>)[field] = this.valueAt(at, AFTER)
    }
    return edits
  }
}

const sameGuid = (a: Guid, b: Guid) => a.localID === b.localID && a.sessionID === b.sessionID

const arePureTranslations = (a: unknown, b: unknown) =>
  isPureTranslation(a as Matrix) && isPureTranslation(b as Matrix)

/** Whether the changes of a node don't fit into rows, so that they are stored as an object. */
const needsObjectEdit = ({ created, removed, before, shift }: NodeChangeLog, node: DocNode) =>
  created ||
  removed ||
  shift !== undefined ||
  !!groupMovedOutOf(node, before) ||
  togglesAutoLayout(node, before) ||
  (!('size' in before) && movesAlignedText(node, before))

function estimateEditBytes(edits: Edits): number {
  let [bytes, count] = [0, 0]
  for (const edit of edits.values()) {
    bytes +=
      100 +
      estimateValueBytes(edit.removed ?? edit.before, 3) +
      estimateValueBytes(edit.created ?? edit.after, 3)
    if (++count === MAX_SIZE_SAMPLES) break
  }
  return count && (bytes * edits.size) / count
}

function estimateRowBytes(rows: readonly unknown[]): number {
  const end = Math.min(rows.length, MAX_SIZE_SAMPLES * ROW)
  let bytes = 0
  for (let at = 0; at < end; at += ROW)
    bytes += 8 * ROW + estimateValueBytes(rows[at + BEFORE], 2) + estimateValueBytes(rows[at + AFTER], 2)
  return end && (bytes * rows.length) / end
}

function estimateValueBytes(value: unknown, depth: number): number {
  if (typeof value === 'string') return 16 + value.length
  if (value === null || typeof value !== 'object') return 8
  if (ArrayBuffer.isView(value)) return 64 + value.byteLength
  if (Array.isArray(value))
    return 32 + (value.length ? value.length * estimateValueBytes(value[0], depth - 1) : 0)
  let bytes = 32
  if (depth > 0) for (const field in value) bytes += 8 + estimateValueBytes(value[field as never], depth - 1)
  return bytes
}
