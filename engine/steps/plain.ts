import {
  codec,
  encodeMessage,
  type Matrix,
  type Message,
  MODEL,
  type NodeChange,
  type Vector,
} from '../../src/shared/schema/index.ts'
import { IDENTITY } from '../doc/matrix.ts'
import { encoded } from '../doc/message.ts'
import { AFTER, FIELD, GUID, type KeptEdits, ROW } from './kept.ts'

const NODE_CHANGES = MODEL.def('Message').byName.get('nodeChanges')!.value

/**
 * The message of a step that gave layers other places and plain values, as most large ones do. Its bytes are written
 * straight from what the history keeps; it is put together only for whoever reads it.
 */
export class PlainChange {
  #message: Message | null = null

  constructor(
    private readonly sessionID: number,
    private readonly edits: KeptEdits,
    private readonly count: number,
  ) {}

  get message(): Message {
    if (!this.#message) {
      const nodeChanges: NodeChange[] = []
      this.#each((change) => nodeChanges.push({ ...change }))
      this.#message = { ...this.#head, nodeChanges, blobs: [] }
    }
    return this.#message
  }

  encode(): Uint8Array {
    // the fields of a message follow each other, and a zero ends them
    return encoded((buffer) => {
      encodeMessage(this.#head, buffer)
      buffer.position--
      buffer.writeUint(NODE_CHANGES)
      buffer.writeUint(this.count)
      const box = { size: { x: 0, y: 0 }, transform: { ...IDENTITY } }
      this.#each((change) => codec.encodeNodeChange(change, buffer), box)
      encodeMessage({ blobs: [] }, buffer)
    })
  }

  get #head(): Message {
    return { type: 'NODE_CHANGES', sessionID: this.sessionID, ackID: 0 }
  }

  /** Layers with the same changed fields share one object, so each is good only until the next; places and sizes too, in `box`. */
  #each(visit: (change: NodeChange) => void, box?: { size: Vector; transform: Matrix }) {
    const { edits } = this
    const { rows } = edits
    let change: Record<string, unknown> = {}
    let [first, length] = [0, 0]
    for (let at = 0, end = 0; at < rows.length; at = end) {
      const guid = rows[at + GUID]
      let alike = true
      for (end = at; end < rows.length && rows[end + GUID] === guid; end += ROW)
        alike &&= end - at < length && rows[end + FIELD] === rows[first + end - at + FIELD]
      if (!alike || end - at !== length) {
        change = { guid }
        // in the order of writing, where most steps have only these before the others
        for (const field of ['transform', 'size'])
          for (let row = at; row < end; row += ROW) if (rows[row + FIELD] === field) change[field] = undefined
        ;[first, length] = [at, end - at]
      }
      change.guid = guid
      for (let row = at; row < end; row += ROW)
        change[rows[row + FIELD] as string] = edits.valueAt(row, AFTER, box)
      visit(change as NodeChange)
    }
  }
}
