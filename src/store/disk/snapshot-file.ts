import { promisify } from 'node:util'
import { deflateRawSync, inflateRaw, inflateRawSync } from 'node:zlib'
import {
  checkPrelude,
  decompressChunk,
  figContainer,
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
import { isMissing } from './atomic.ts'
import { plainBytes, readWhole } from './read.ts'
import { sha1Of } from './schemas.ts'

/** A document is megabytes: put together from the usual 16 KB pieces it takes four times as long. */
const CHUNK_SIZE = 256 * 1024
/** Libraries have thousands of payloads of a few hundred bytes: making large pieces for each takes far longer. */
const LEAST_CHUNK = 4 * 1024
/** Documents shrink to a fifth or so: with this much room one comes out in one piece, without a copy. */
const roomFor = (compressed: number) => Math.min(Math.max(compressed * 8, LEAST_CHUNK), 256 * 1024 * 1024)

const deflate = (bytes: Uint8Array): Uint8Array =>
  deflateRawSync(bytes, {
    level: 1,
    chunkSize: Math.min(Math.max(bytes.length, LEAST_CHUNK), CHUNK_SIZE),
  })
let packedSchema: Uint8Array | undefined

const CODECS = {
  inflateRaw: (bytes: Uint8Array): Uint8Array => plainBytes(inflateRawSync(bytes, { chunkSize: CHUNK_SIZE })),
  // every file carries it
  deflateRaw: (bytes: Uint8Array): Uint8Array =>
    bytes === SCHEMA_BINARY ? (packedSchema ??= deflate(bytes)) : deflate(bytes),
}

/** A document's message in the container that snapshots, versions and library payloads share. */
export const encodeSnapshot = (message: Uint8Array): Uint8Array =>
  figContainer(SCHEMA_BINARY, message, DOCUMENT_FORMAT_VERSION, CODECS)

export interface SnapshotContent {
  schema: Uint8Array
  message: Uint8Array
}

/** Compressed schemas seen so far, by digest: most snapshots carry the very same one. */
const schemas = new Map<string, Uint8Array>()

/** A document's file as read, its message still packed. */
export class PackedSnapshot {
  #message: Promise<Uint8Array> | null = null

  constructor(
    readonly schema: Uint8Array,
    private readonly chunk: Uint8Array,
  ) {}

  /** The message in the current schema. */
  message(): Promise<Uint8Array> {
    this.#message ??= this.content().then(currentMessageBytes)
    return this.#message
  }

  async content(): Promise<SnapshotContent> {
    return { schema: this.schema, message: await unpack(this.chunk).catch(unreadable) }
  }

  get current(): boolean {
    return isCurrent(this.schema)
  }

  /** The message in the current schema as raw deflate, where the file has it so. */
  get deflated(): Uint8Array | null {
    return this.current && !isZstd(this.chunk) ? plainBytes(this.chunk) : null
  }
}

/** `sha1`: the digest the file had when it was written; another one is a damaged file. */
export async function readPackedSnapshot(path: string, sha1?: string): Promise<PackedSnapshot> {
  try {
    const bytes = await readWhole(path)
    if (sha1 && sha1Of(bytes) !== sha1) throw new Error(`${path} is damaged`)
    return packedSnapshot(bytes)
  } catch (error) {
    return unreadable(error)
  }
}

/** What is wrong, and where, is for the log: people read this. The system's own failures may pass, and stay. */
function unreadable(cause: unknown): never {
  const code = (cause as NodeJS.ErrnoException).code ?? ''
  if (/^E[A-Z]+$/.test(code) && !isMissing(cause)) throw cause
  throw Object.assign(new StoreError('corrupt', t("This file couldn't be read")), { cause })
}

export function packedSnapshot(bytes: Uint8Array): PackedSnapshot {
  const { prelude, chunks } = readCanvasChunks(bytes)
  checkPrelude(prelude)
  const [schemaChunk, messageChunk] = chunks
  if (!schemaChunk || !messageChunk) throw new Error('a snapshot has a schema and a document')
  const key = sha1Of(schemaChunk)
  // a copy, or the far larger piece that it was unpacked into would be kept with it
  const schema = schemas.get(key) ?? new Uint8Array(decompressChunk(schemaChunk, CODECS).bytes)
  schemas.set(key, schema)
  return new PackedSnapshot(schema, messageChunk)
}

export const readSnapshotFile = async (path: string, sha1?: string): Promise<SnapshotContent> =>
  (await readPackedSnapshot(path, sha1)).content()

const inflate = promisify(inflateRaw)

async function unpack(chunk: Uint8Array): Promise<Uint8Array> {
  if (isZstd(chunk)) return decompressChunk(chunk, CODECS).bytes
  return plainBytes(await inflate(chunk, { chunkSize: roomFor(chunk.length) }))
}

const isCurrent = (schema: Uint8Array) =>
  schema.length === SCHEMA_BINARY.length && Buffer.compare(schema, SCHEMA_BINARY) === 0

export function currentMessage(snapshot: SnapshotContent): Message {
  try {
    return isCurrent(snapshot.schema)
      ? decodeMessage(snapshot.message)
      : decodeOlderMessage(snapshot.schema, snapshot.message).message
  } catch (error) {
    return unreadable(error)
  }
}

export function currentMessageBytes(snapshot: SnapshotContent): Uint8Array {
  return isCurrent(snapshot.schema) ? snapshot.message : encodeMessage(currentMessage(snapshot))
}

/** A change's or document's bytes in the current schema. */
export const decodeWithSchemaBytes = (schema: Uint8Array, message: Uint8Array): Uint8Array =>
  encodeMessage(decodeOlderMessage(schema, message).message)
