import { readFile } from 'node:fs/promises'
import { deflateRawSync, inflateRawSync } from 'node:zlib'
import { type DecodedCanvas, decodeCanvas, figContainer } from '../../shared/container/index.ts'
import {
  DOCUMENT_FORMAT_VERSION,
  decodeMessage,
  encodeMessage,
  type Message,
  SCHEMA_BINARY,
} from '../../shared/schema/index.ts'
import { decodeWithSchema } from './foreign.ts'
import { sha1Of } from './schemas.ts'

const CODECS = {
  inflateRaw: (bytes: Uint8Array): Uint8Array => inflateRawSync(bytes),
  deflateRaw: (bytes: Uint8Array): Uint8Array => deflateRawSync(bytes, { level: 1 }),
}

/** A document's message in the container that snapshots, versions and library payloads share. */
export const encodeSnapshot = (message: Uint8Array): Uint8Array =>
  figContainer(SCHEMA_BINARY, message, DOCUMENT_FORMAT_VERSION, CODECS)

/** `sha1`: the digest the file had when it was written; another one is a damaged file. */
export async function readSnapshotFile(path: string, sha1?: string): Promise<DecodedCanvas> {
  const bytes = await readFile(path)
  if (sha1 && sha1Of(bytes) !== sha1) throw new Error(`${path} is damaged`)
  return decodeCanvas(bytes, CODECS)
}

const isCurrent = (schema: Uint8Array) => Buffer.compare(schema, SCHEMA_BINARY) === 0

export function currentMessage(snapshot: DecodedCanvas): Message {
  return isCurrent(snapshot.schema)
    ? decodeMessage(snapshot.message)
    : decodeWithSchema(snapshot.schema, snapshot.message).message
}

export function currentMessageBytes(snapshot: DecodedCanvas): Uint8Array {
  return isCurrent(snapshot.schema) ? snapshot.message : encodeMessage(currentMessage(snapshot))
}

/** A change's or document's bytes in the current schema. */
export const decodeWithSchemaBytes = (schema: Uint8Array, message: Uint8Array): Uint8Array =>
  encodeMessage(decodeWithSchema(schema, message).message)
