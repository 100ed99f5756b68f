import type { OpenedFile } from '../../../shared/store/index.ts'

/** The format in which the engine receives a document: JSON text, or the schema's binary encoding. */
export type WireFormat = 'json' | 'kiwi'

/** The parts of an opened file that are sent to the worker. */
export interface OpenedBytes {
  snapshot: Uint8Array
  journal: { message: Uint8Array }[]
  sessionID: number
  derivedDataVersion: number
}

/** An opened file as it is stored: a snapshot and the changes since then. The engine applies these changes itself. */
export interface StoredDocument {
  snapshot: Uint8Array
  frames: Uint8Array[]
  derivedDataVersion: number
}

export interface Font {
  family: string
  style: string
}

/** Facts about a document that are available before it has been encoded for the engine. */
export interface DocumentFacts {
  nodeCount: number
  types: string[]
  fonts: Font[]
  /**
   * The fonts on each page, by the page's id. If a page has an instance of a component, the component's fonts are
   * included.
   */
  fontsByPage: Map<string, Font[]>
  /** Whether the document has text with characters that few fonts contain. */
  needsFallbackFont: boolean
  derivedDataVersion: number
}

export interface EngineDocument extends DocumentFacts {
  /** Null if the engine loads the stored file itself. */
  bytes: Uint8Array | null
  format: WireFormat
  /** How long each phase took, in ms. */
  timing: { table: number; convert: number; encode: number }
}

export interface PreparedDocument {
  raw: StoredDocument | null
  /**
   * Facts about the document, which are available before `document` is. If loading fails, this promise never settles,
   * so don't wait for it alone.
   */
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

export const toOpenedBytes = ({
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

/** Returns a rejected result, for a file that was closed before it could be read. */
export function createRejectedDocument(reason: string): PreparedDocument {
  const document = Promise.reject(new Error(reason))
  document.catch(() => {})
  return { raw: null, facts: Promise.resolve(NO_FACTS), document }
}
