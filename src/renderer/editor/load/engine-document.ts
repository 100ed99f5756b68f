import { NodeTable, toCreation } from '../../../shared/document/index.ts'
import {
  bytesToBase64,
  decodeMessage,
  type EngineMessage,
  type EngineNodeChange,
  encodeMessage,
  nodeToEngineForm,
} from '../../../shared/schema/index.ts'
import type { EngineDocument, OpenedBytes, WireFormat } from './document.ts'
import { collectDocumentFacts } from './document-facts.ts'

/** Returns the document of an opened file: its snapshot with all changes of the journal applied. */
export function readNodeTable({ snapshot, journal }: Pick<OpenedBytes, 'snapshot' | 'journal'>): NodeTable {
  const table = NodeTable.fromMessage(decodeMessage(snapshot))
  for (const { message } of journal) table.apply(decodeMessage(message))
  return table
}

/**
 * Returns the whole document as one message for the engine. Parents come before their children, and derived fields are
 * left out.
 */
export function toEngineMessage(table: NodeTable, sessionID = 0): EngineMessage {
  const dense = table.createMessageBlobs()
  const nodeChanges: EngineNodeChange[] = []
  for (const node of table.snapshotNodes({}, dense)) nodeChanges.push(nodeToEngineForm(toCreation(node)))
  const blobs = dense.blobs.map(({ bytes }) => (bytes ? bytesToBase64(bytes) : ''))
  return { type: 'NODE_CHANGES', sessionID, nodeChanges, ...(blobs.length > 0 ? { blobs } : {}) }
}

const MAX_REPLAYED_CHANGES = 400
const MAX_REPLAYED_BYTES = 1 << 20

/**
 * Whether the journal is short. The engine can then apply its changes to the snapshot itself. That is faster than
 * encoding the whole document again and sending it to the page.
 */
export function isJournalShort(journal: readonly { message: Uint8Array }[]): boolean {
  let bytes = 0
  for (const { message } of journal) bytes += message.length
  return journal.length <= MAX_REPLAYED_CHANGES && bytes <= MAX_REPLAYED_BYTES
}

/**
 * Encodes the document of an opened file for the engine. `onFacts` is called earlier, as soon as the facts about the
 * document are known.
 */
export function prepareEngineDocument(
  opened: OpenedBytes,
  onFacts: (facts: ReturnType<typeof collectDocumentFacts>) => void,
  format: WireFormat = 'json',
): EngineDocument {
  const start = performance.now()
  const table = readNodeTable(opened)
  const facts = collectDocumentFacts(table)
  onFacts(facts)
  const built = performance.now()
  let bytes: Uint8Array | null = null
  let converted = built
  if (format === 'json') {
    const message = toEngineMessage(table)
    converted = performance.now()
    bytes = new TextEncoder().encode(JSON.stringify(message))
  } else if (!isJournalShort(opened.journal)) {
    bytes = encodeMessage(table.toMessage({ keepDerived: true }))
  }
  const timing = {
    table: built - start,
    convert: converted - built,
    encode: bytes ? performance.now() - converted : 0,
  }
  return { ...facts, bytes, format, timing }
}
