import {
  codec,
  encodeMessage,
  type GUID as Guid,
  type ItemChange,
  type Message,
  MODEL,
  type NodeChange,
} from '../../src/shared/schema/index.ts'
import { encodeInReusedBuffer } from '../doc/message.ts'
import { AFTER, type CompactEdits, FIELD, GUID, ROW } from './compact-edits.ts'

const FIELDS = MODEL.definition('NodeChange').byName
const GUID_FIELD = FIELDS.get('guid')!.value
const NODE_CHANGES = MODEL.definition('Message').byName.get('nodeChanges')!.value

/**
 * The change message of a step that only changed positions and simple values of layers, as most large steps do. It is
 * encoded directly from the edits in the undo history. The message object is created only if it is read.
 */
export class PlainChange {
  #message: Message | null = null

  constructor(
    private readonly sessionID: number,
    private readonly edits: CompactEdits,
    private readonly count: number,
    private readonly ackID = 0,
    private readonly itemChanges: ItemChange[] = [],
  ) {}

  get message(): Message {
    if (!this.#message) {
      const nodeChanges: NodeChange[] = []
      this.#forEachChange((change) => nodeChanges.push({ ...change }))
      this.#message = { ...this.#messageStart, nodeChanges, ...this.#messageEnd }
    }
    return this.#message
  }

  encode(): Uint8Array {
    // An encoded message is a list of fields that ends with a zero. Going back by one byte removes the zero, so that
    // more fields can follow.
    return encodeInReusedBuffer((buffer) => {
      encodeMessage(this.#messageStart, buffer)
      buffer.position--
      buffer.writeUint(NODE_CHANGES)
      buffer.writeUint(this.count)
      let fields: EncodedField[] = []
      this.#layers((at, end, alike) => {
        if (!alike) fields = changedFieldsInRows(this.edits, at, end)
        const { sessionID, localID } = this.edits.rows[at + GUID] as Guid
        buffer.writeUint(GUID_FIELD)
        buffer.writeUint(sessionID)
        buffer.writeUint(localID)
        for (const { row, id, name, isFloat } of fields) {
          if (this.edits.tryEncodeBox(buffer, at + row, id)) continue
          const value = this.edits.valueAt(at + row, AFTER)
          if (isFloat) {
            buffer.writeUint(id)
            buffer.writeFloat(value as number)
          } else {
            codec.encodeNodeChange({ [name]: value }, buffer)
            buffer.position--
          }
        }
        buffer.writeByte(0)
      })
      encodeMessage(this.#messageEnd, buffer)
    })
  }

  get #messageStart(): Message {
    return { type: 'NODE_CHANGES', sessionID: this.sessionID, ackID: this.ackID }
  }

  get #messageEnd(): Message {
    const { itemChanges } = this
    return { blobs: [], ...(itemChanges.length > 0 && { itemChanges }) }
  }

  #forEachChange(visit: (change: NodeChange) => void) {
    const { edits } = this
    this.#layers((at, end) => {
      const change: Record<string, unknown> = { guid: edits.rows[at + GUID] }
      for (const { row, name } of changedFieldsInRows(edits, at, end))
        change[name] = edits.valueAt(at + row, AFTER)
      visit(change as NodeChange)
    })
  }

  /**
   * Calls `visit` for each layer with the first index of its rows and the index after them. `alike`: whether the step
   * changed the same fields as in the previous layer.
   */
  #layers(visit: (at: number, end: number, alike: boolean) => void) {
    const { rows } = this.edits
    for (let at = 0, last = 0, end = 0; at < rows.length; last = at, at = end) {
      const guid = rows[at + GUID]
      const length = at - last
      let alike = at > 0
      for (end = at; end < rows.length && rows[end + GUID] === guid; end += ROW)
        alike &&= end - at < length && rows[end + FIELD] === rows[last + end - at + FIELD]
      visit(at, end, alike && end - at === length)
    }
  }
}

/** A field that the step changed in a layer. */
interface EncodedField {
  /** The index of the field's row, relative to the layer's first row. */
  row: number
  id: number
  name: string
  isFloat: boolean
}

/** Returns the changed fields in these rows, in the order in which they are encoded. */
function changedFieldsInRows({ rows }: CompactEdits, start: number, end: number): EncodedField[] {
  const fields: EncodedField[] = []
  for (let row = start; row < end; row += ROW) {
    const name = rows[row + FIELD] as string
    const { value, type, isArray } = FIELDS.get(name)!
    fields.push({ row: row - start, id: value, name, isFloat: type === 'float' && !isArray })
  }
  return fields.sort((a, b) => a.id - b.id)
}
