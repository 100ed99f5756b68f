import { promisify } from 'node:util'
import { deflateRawSync, inflateRaw, inflateRawSync } from 'node:zlib'
import {
  checkPrelude,
  decompressChunk,
  encodeOwnCanvas,
  isZstd,
  readCanvasChunks,
} from '../../shared/container/index.ts'
import { decodeOlderMessage } from '../../shared/document/index.ts'
import { t } from '../../shared/i18n/index.ts'
import {
  DOCUMENT_FORMAT_VERSION,
  decodeMessage,
  encodeMessage,
  type Message,
  SCHEMA_BINARY,
} from '../../shared/schema/index.ts'
import { StoreError } from '../../shared/store/index.ts'
import { isMissing } from './atomic-files.ts'
import { readFileBytes, toPlainBytes } from './read-file.ts'
import { sha1Of } from './schemas.ts'

/**
 * Buffer size for compression, in bytes. Documents have several megabytes, and with the default of 16 KB they take four
 * times as long.
 */
const CHUNK_SIZE = 256 * 1024
/**
 * Smallest buffer size, in bytes. Libraries have thousands of payloads of a few hundred bytes, for which large buffers
 * would be much slower.
 */
const MIN_CHUNK_SIZE = 4 * 1024
/**
 * Returns the buffer size for decompressing a document. Compression reduces documents to about a fifth, so the result
 * usually fits into one buffer and needn't be copied.
 */
const inflateBufferSize = (compressed: number) =>
  Math.min(Math.max(compressed * 8, MIN_CHUNK_SIZE), 256 * 1024 * 1024)

const deflate = (bytes: Uint8Array): Uint8Array =>
  deflateRawSync(bytes, {
    level: 1,
    chunkSize: Math.min(Math.max(bytes.length, MIN_CHUNK_SIZE), CHUNK_SIZE),
  })
let deflatedSchema: Uint8Array | undefined

const CODECS = {
  inflateRaw: (bytes: Uint8Array): Uint8Array =>
    toPlainBytes(inflateRawSync(bytes, { chunkSize: CHUNK_SIZE })),
  // Every file contains the schema, so it is compressed only once.
  deflateRaw: (bytes: Uint8Array): Uint8Array =>
    bytes === SCHEMA_BINARY ? (deflatedSchema ??= deflate(bytes)) : deflate(bytes),
}

/** Encodes a document in the file format that snapshots, versions and library assets share. */
export const encodeSnapshot = (message: Uint8Array): Uint8Array =>
  encodeOwnCanvas(SCHEMA_BINARY, message, DOCUMENT_FORMAT_VERSION, CODECS)

export interface SnapshotContent {
  schema: Uint8Array
  message: Uint8Array
}

/** Decompressed schemas, by the digest of their compressed bytes. Most snapshots contain the same one. */
const schemasByDigest = new Map<string, Uint8Array>()

/** A snapshot file whose document isn't decompressed yet. */
export class PackedSnapshot {
  #message: Promise<Uint8Array> | null = null

  constructor(
    readonly schema: Uint8Array,
    private readonly chunk: Uint8Array,
  ) {}

  /** Returns the encoded document, converted to the current schema. */
  message(): Promise<Uint8Array> {
    this.#message ??= this.content().then(encodeInCurrentSchema)
    return this.#message
  }

  async content(): Promise<SnapshotContent> {
    return { schema: this.schema, message: await decompress(this.chunk).catch(throwReadError) }
  }

  get hasCurrentSchema(): boolean {
    return isCurrentSchema(this.schema)
  }

  /** The compressed document, if it has the current schema and is compressed with raw deflate. Otherwise null. */
  get deflated(): Uint8Array | null {
    return this.hasCurrentSchema && !isZstd(this.chunk) ? toPlainBytes(this.chunk) : null
  }
}

/**
 * Reads a snapshot file. `expectedSha1` is the digest that the file had when it was written. Throws if it has changed
 * since.
 */
export async function readPackedSnapshot(path: string, expectedSha1?: string): Promise<PackedSnapshot> {
  try {
    const bytes = await readFileBytes(path)
    if (expectedSha1 && sha1Of(bytes) !== expectedSha1) throw new Error(`${path} is damaged`)
    return parseSnapshotFile(bytes)
  } catch (error) {
    return throwReadError(error)
  }
}

/**
 * Throws an error with a message for users. The cause is only logged. Errors of the file system are thrown unchanged,
 * because they may be temporary.
 */
function throwReadError(cause: unknown): never {
  const code = (cause as NodeJS.ErrnoException).code ?? ''
  if (/^E[A-Z]+$/.test(code) && !isMissing(cause)) throw cause
  throw Object.assign(new StoreError('corrupt', t("This file couldn't be read")), { cause })
}

export function parseSnapshotFile(bytes: Uint8Array): PackedSnapshot {
  const { prelude, chunks } = readCanvasChunks(bytes)
  checkPrelude(prelude)
  const [schemaChunk, messageChunk] = chunks
  if (!schemaChunk || !messageChunk) throw new Error('a snapshot has a schema and a document')
  const key = sha1Of(schemaChunk)
  // Copy the schema. Otherwise it would keep the much larger buffer of the decompression in memory.
  const schema = schemasByDigest.get(key) ?? new Uint8Array(decompressChunk(schemaChunk, CODECS).bytes)
  schemasByDigest.set(key, schema)
  return new PackedSnapshot(schema, messageChunk)
}

export const readSnapshotFile = async (path: string, sha1?: string): Promise<SnapshotContent> =>
  (await readPackedSnapshot(path, sha1)).content()

const inflate = promisify(inflateRaw)

async function decompress(chunk: Uint8Array): Promise<Uint8Array> {
  if (isZstd(chunk)) return decompressChunk(chunk, CODECS).bytes
  return toPlainBytes(await inflate(chunk, { chunkSize: inflateBufferSize(chunk.length) }))
}

const isCurrentSchema = (schema: Uint8Array) =>
  schema.length === SCHEMA_BINARY.length && Buffer.compare(schema, SCHEMA_BINARY) === 0

export function decodeInCurrentSchema(snapshot: SnapshotContent): Message {
  try {
    return isCurrentSchema(snapshot.schema)
      ? decodeMessage(snapshot.message)
      : decodeOlderMessage(snapshot.schema, snapshot.message).message
  } catch (error) {
    return throwReadError(error)
  }
}

export function encodeInCurrentSchema(snapshot: SnapshotContent): Uint8Array {
  return isCurrentSchema(snapshot.schema) ? snapshot.message : encodeMessage(decodeInCurrentSchema(snapshot))
}

/** Converts an encoded change or document to the current schema. */
export const convertToCurrentSchema = (schema: Uint8Array, message: Uint8Array): Uint8Array =>
  encodeMessage(decodeOlderMessage(schema, message).message)
