import { decodeOlderMessage } from '../../shared/document/index.ts'
import {
  base64ToBytes,
  bytesToBase64,
  encodeMessage,
  SCHEMA_BINARY,
  SCHEMA_SHA1,
} from '../../shared/schema/index.ts'
import {
  type AssetVersion,
  type BatchKind,
  type FileUi,
  isFileKey,
  StoreError,
  type VersionRecord,
} from '../../shared/store/index.ts'
import type { SessionBlock } from '../files/state.ts'
import type { BesideName } from '../service.ts'
import { type KeyValueStorage, KV_PREFIX } from './storage.ts'

const seqText = (seq: number) => String(seq).padStart(12, '0')

/** The storage's keys. What is large has a prefix that the database reads lazily. */
export const KEYS = {
  schema: (sha1: string) => `${KV_PREFIX}schema.${sha1}`,
  workspace: `${KV_PREFIX}workspace`,
  prefs: `${KV_PREFIX}prefs`,
  folder: (id: string) => `${KV_PREFIX}folder.${id}`,
  meta: (fileKey: string) => `${KV_PREFIX}meta.${fileKey}`,
  file: (fileKey: string) => `${KV_PREFIX}file.${fileKey}`,
  frames: (fileKey: string) => `${KV_PREFIX}frame.${fileKey}.`,
  frame: (fileKey: string, seq: number) => `${KV_PREFIX}frame.${fileKey}.${seqText(seq)}`,
  snapshots: (fileKey: string) => `${KV_PREFIX}snapshot.${fileKey}.`,
  snapshot: (fileKey: string, seq: number) => `${KV_PREFIX}snapshot.${fileKey}.${seqText(seq)}`,
  versions: (fileKey: string) => `${KV_PREFIX}version.${fileKey}.`,
  version: (fileKey: string, id: string) => `${KV_PREFIX}version.${fileKey}.${id}`,
  thumbnail: (fileKey: string) => `${KV_PREFIX}thumbnail.${fileKey}`,
  kept: (fileKey: string) => `${KV_PREFIX}kept.${fileKey}`,
  chats: (fileKey: string) => `${KV_PREFIX}chat.${fileKey}.`,
  /** Those of all files, damaged ones included. */
  allChats: `${KV_PREFIX}chat`,
  damagedChats: (fileKey: string) => `${KV_PREFIX}chat-damaged.${fileKey}.`,
  /** Two of them have the names that they got first. */
  beside: (fileKey: string, name: BesideName) =>
    `${KV_PREFIX}dev.${fileKey}.${{ 'dev-resources': 'resources', 'code-connect': 'mappings', comments: 'comments' }[name]}`,
  blob: (sha1: string) => `${KV_PREFIX}blob.${sha1}`,
  cloud: `${KV_PREFIX}cloud`,
  /** A service's record. */
  own: (name: string) => `${KV_PREFIX}${name}`,
  /** What a service of the cloud's keeps for itself. */
  service: (name: string) => `${KV_PREFIX}service.${name}`,
  /** What runs offline of their organisations' plugins. */
  pluginText: (uid: string, path: readonly string[]) => `${KV_PREFIX}plugin.${[uid, ...path].join('.')}`,
  /** This browser's number among its account's computers. */
  device: `${KV_PREFIX}device`,
  /** Who this browser is to the service. */
  installation: `${KV_PREFIX}installation`,
  /** A file's link with its room. */
  link: (fileKey: string) => `${KV_PREFIX}link.${fileKey}`,
  org: (uid: string, orgId: string) => `${KV_PREFIX}org.${uid}.${orgId}`,
  library: (fileKey: string) => `${KV_PREFIX}lib.${fileKey}`,
  libraryMoved: (fileKey: string) => `${KV_PREFIX}libmoved.${fileKey}`,
  libraryVersions: (fileKey: string) => `${KV_PREFIX}libver.${fileKey}.`,
  libraryVersion: (fileKey: string, version: number) => `${KV_PREFIX}libver.${fileKey}.${version}`,
  libraryAssets: (fileKey: string) => `${KV_PREFIX}libasset.${fileKey}.`,
  libraryAsset: (fileKey: string, { key, versionHash }: AssetVersion) =>
    `${KV_PREFIX}libasset.${fileKey}.${key}.${versionHash}`,
}

/** What a file's record holds beside its document, journal and versions' documents. */
export interface FileRecord {
  snapshotSeq: number
  derivedDataVersion?: number
  /** The session counter of the next edit session. */
  nextLocal: number
  /** The first session number past a branch's reserved block. */
  blockEnd?: number
  /** Of a shared file: session numbers that the service gave to nobody else. */
  block?: SessionBlock
  /** Last batch by session, for the batches that the snapshot holds. */
  lastBatchSeq: Record<string, number>
  versions: VersionRecord[]
  ui: FileUi | null
  blobRefs: string[]
}

export interface Frame {
  seq: number
  /** 0 when the store wrote it. */
  sessionID: number
  batchSeq: number
  kind: BatchKind
  label: string
  hlc: string
  wallClock: number
  message: Uint8Array
  /** Digest of the schema that the message was written under. */
  schema?: string
}

export interface Picture {
  bytes: Uint8Array
  mime: string
}

/** Marks a byte array in JSON. */
const BYTES = '$bytes'

export function stringifyWithBytes(value: unknown): string {
  return JSON.stringify(value, (_, own) =>
    own instanceof Uint8Array ? { [BYTES]: bytesToBase64(own) } : own,
  )
}

export function parseWithBytes(text: string): unknown {
  return JSON.parse(text, (_, own) => {
    const base64 = own !== null && typeof own === 'object' ? own[BYTES] : undefined
    return typeof base64 === 'string' ? base64ToBytes(base64) : own
  })
}

/** Null for a record that is missing or doesn't parse. */
export function readRecord<T>(text: string | null): T | null {
  if (text === null) return null
  try {
    return parseWithBytes(text) as T
  } catch {
    return null
  }
}

export const storageFull = () => new StoreError('disk-full', "The browser's storage is full")

/** Fails when the storage refuses the value: nothing may count as saved then. */
export function writeText(storage: KeyValueStorage, key: string, text: string): void {
  if (!storage.set(key, text)) throw storageFull()
}

export const writeRecord = (storage: KeyValueStorage, key: string, value: unknown) =>
  writeText(storage, key, stringifyWithBytes(value))

/** Of every schema that was read, so that a journal's many messages share one decoder. */
const schemas = new Map<string, Uint8Array>()

/** Every build leaves its schema: a later one reads by it what this one wrote. */
export function keepSchema(storage: KeyValueStorage): void {
  const key = KEYS.schema(SCHEMA_SHA1)
  if (storage.get(key) === null) storage.set(key, bytesToBase64(SCHEMA_BINARY))
}

/** A stored message in the current schema. */
export function currentBytes(
  storage: KeyValueStorage,
  message: Uint8Array,
  schema = SCHEMA_SHA1,
): Uint8Array {
  if (schema === SCHEMA_SHA1) return message
  let binary = schemas.get(schema)
  if (!binary) {
    const text = storage.get(KEYS.schema(schema))
    if (text === null) throw new StoreError('corrupt', `schema ${schema} is missing`)
    schemas.set(schema, (binary = base64ToBytes(text)))
  }
  return encodeMessage(decodeOlderMessage(binary, message).message)
}

/** A whole document's text is its schema's digest, a colon and the message. */
const DIGEST = 40

export async function readMessage(storage: KeyValueStorage, key: string): Promise<Uint8Array | null> {
  const text = storage.getAsync ? await storage.getAsync(key) : storage.get(key)
  if (text === null) return null
  if (text[DIGEST] !== ':') return base64ToBytes(text)
  return currentBytes(storage, base64ToBytes(text.slice(DIGEST + 1)), text.slice(0, DIGEST))
}

export const writeMessage = (storage: KeyValueStorage, key: string, message: Uint8Array) =>
  writeText(storage, key, `${SCHEMA_SHA1}:${bytesToBase64(message)}`)

/** Everything written so far is on disk when this resolves. */
export async function settled(storage: KeyValueStorage): Promise<void> {
  try {
    await storage.flush?.()
  } catch (error) {
    const full = (error as { name?: string } | null)?.name === 'QuotaExceededError'
    throw full ? storageFull() : new StoreError('io', "The browser couldn't keep the change")
  }
}

/** The file key in a key of the form "<kind>.<fileKey>…", or null. */
export function fileKeyOf(key: string, kind: string): string | null {
  const start = `${KV_PREFIX}${kind}.`
  const fileKey = key.startsWith(start) ? key.slice(start.length).split('.')[0]! : null
  return isFileKey(fileKey) ? fileKey : null
}
