import type { OpenedFile } from '../../../shared/store/index.ts'

/** How a document crosses into the engine: JSON text of its engine form, or the schema's binary encoding. */
export type WireFormat = 'json' | 'kiwi'

/** What the worker needs of an opened file. */
export interface OpenedBytes {
  snapshot: Uint8Array
  journal: { message: Uint8Array }[]
  sessionID: number
  derivedDataVersion: number
}

/** An opened file as it came, for an engine that replays the journal itself. */
export interface RawDocument {
  snapshot: Uint8Array
  frames: Uint8Array[]
  derivedDataVersion: number
}

export interface Font {
  family: string
  style: string
}

/** What the editor wants to know before the document is encoded. */
export interface DocumentFacts {
  nodeCount: number
  types: string[]
  fonts: Font[]
  /** By page id. Fonts of instances count where the instance stands. */
  fontsByPage: Map<string, Font[]>
  /** Some text has characters that few families draw. */
  needsFallbackFont: boolean
  derivedDataVersion: number
}

export interface EngineDocument extends DocumentFacts {
  /** Null: the engine loads the raw form instead. */
  bytes: Uint8Array | null
  format: WireFormat
  /** Milliseconds by phase. */
  timing: { table: number; convert: number; encode: number }
}

export interface PreparedDocument {
  raw: RawDocument | null
  /** Settles before the document, or not at all when that fails: wait for both or for the document. */
  facts: Promise<DocumentFacts>
  document: Promise<EngineDocument>
}

const NO_FACTS: DocumentFacts = {
  nodeCount: 0,
  types: [],
  fonts: [],
  fontsByPage: new Map(),
  needsFallbackFont: false,
  derivedDataVersion: 0,
}

export const openedBytes = ({
  snapshot,
  journal,
  sessionID,
  derivedDataVersion,
}: OpenedFile): OpenedBytes => ({
  snapshot,
  journal: journal.map(({ message }) => ({ message })),
  sessionID,
  derivedDataVersion,
})

/** What a closed source answers. */
export function closedDocument(reason: string): PreparedDocument {
  const document = Promise.reject(new Error(reason))
  document.catch(() => {})
  return { raw: null, facts: Promise.resolve(NO_FACTS), document }
}
