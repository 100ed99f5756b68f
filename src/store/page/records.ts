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
import type { SessionBlock } from '../files/file-state.ts'
import type { DocumentTextName } from '../service.ts'
import { type KeyValueStorage, KV_PREFIX } from './storage.ts'

const seqText = (seq: number) => String(seq).padStart(12, '0')

/**
 * The keys under which values are stored. Large values have prefixes that `indexed-db-storage.ts` recognises, so that
 * they are only read when needed.
 */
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
  /** Prefix of all chats of all files, including damaged ones. */
  allChats: `${KV_PREFIX}chat`,
  damagedChats: (fileKey: string) => `${KV_PREFIX}chat-damaged.${fileKey}.`,
  /**
   * Texts that services store for a file, such as its comments. Two kinds are still stored under their original names.
   */
  beside: (fileKey: string, name: DocumentTextName) =>
    `${KV_PREFIX}dev.${fileKey}.${{ 'dev-resources': 'resources', 'code-connect': 'mappings', comments: 'comments' }[name]}`,
  blob: (sha1: string) => `${KV_PREFIX}blob.${sha1}`,
  cloud: `${KV_PREFIX}cloud`,
  /** Records of the store's services, such as the list of saved plugins. */
  own: (name: string) => `${KV_PREFIX}${name}`,
  /** Records of the cloud connection, such as usage counts that aren't sent yet. */
  service: (name: string) => `${KV_PREFIX}service.${name}`,
  /** Files of organisations' plugins, which are stored so that the plugins run offline. */
  pluginText: (uid: string, path: readonly string[]) => `${KV_PREFIX}plugin.${[uid, ...path].join('.')}`,
  /** Number of this browser among the account's devices. */
  device: `${KV_PREFIX}device`,
  /** Id that identifies this browser to the cloud service. */
  installation: `${KV_PREFIX}installation`,
  /** How a local file is linked with its file at the cloud service. */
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

/** A file's record. The document, the journal and the documents of versions are stored separately. */
export interface FileRecord {
  snapshotSeq: number
  derivedDataVersion?: number
  /** Number for the next edit session. It becomes part of the ids of new layers. */
  nextLocal: number
  /** The first number after a branch's reserved session numbers. */
  blockEnd?: number
  /** Session numbers that the cloud service reserved for this browser, if the file is shared. */
  block?: SessionBlock
  /** The last batch of changes that is part of the snapshot, by edit session. */
  lastBatchSeq: Record<string, number>
  versions: VersionRecord[]
  ui: FileUi | null
  blobRefs: string[]
}

export interface JournalEntryRecord {
  seq: number
  /** 0 for a change by the store itself. */
  sessionID: number
  batchSeq: number
  kind: BatchKind
  label: string
  hlc: string
  wallClock: number
  message: Uint8Array
  /** SHA-1 hash of the schema that the message was encoded with. */
  schema?: string
}

export interface StoredImage {
  bytes: Uint8Array
  mime: string
}

/** Property name that marks a byte array in JSON. */
const BYTES_PROPERTY = '$bytes'

export function stringifyWithBytes(value: unknown): string {
  return JSON.stringify(value, (_, own) =>
    own instanceof Uint8Array ? { [BYTES_PROPERTY]: bytesToBase64(own) } : own,
  )
}

export function parseWithBytes(text: string): unknown {
  return JSON.parse(text, (_, own) => {
    const base64 = own !== null && typeof own === 'object' ? own[BYTES_PROPERTY] : undefined
    return typeof base64 === 'string' ? base64ToBytes(base64) : own
  })
}

/** Parses a stored record. Returns null if it is missing or invalid. */
export function parseRecord<T>(text: string | null): T | null {
  if (text === null) return null
  try {
    return parseWithBytes(text) as T
  } catch {
    return null
  }
}

export const storageFullError = () => new StoreError('disk-full', "The browser's storage is full")

/** Stores a text. Throws if the storage is full, so that the change isn't reported as saved. */
export function writeText(storage: KeyValueStorage, key: string, text: string): void {
  if (!storage.set(key, text)) throw storageFullError()
}

export const writeRecord = (storage: KeyValueStorage, key: string, value: unknown) =>
  writeText(storage, key, stringifyWithBytes(value))

/** Schemas that were read before. The many messages of a journal usually share one. */
const schemas = new Map<string, Uint8Array>()

/** Stores the current schema, so that later versions of the application can read data that this one writes. */
export function saveCurrentSchema(storage: KeyValueStorage): void {
  const key = KEYS.schema(SCHEMA_SHA1)
  if (storage.get(key) === null) storage.set(key, bytesToBase64(SCHEMA_BINARY))
}

export function convertToCurrentSchema(
  storage: KeyValueStorage,
  message: Uint8Array,
  schemaSha1 = SCHEMA_SHA1,
): Uint8Array {
  if (schemaSha1 === SCHEMA_SHA1) return message
  let binary = schemas.get(schemaSha1)
  if (!binary) {
    const text = storage.get(KEYS.schema(schemaSha1))
    if (text === null) throw new StoreError('corrupt', `schema ${schemaSha1} is missing`)
    schemas.set(schemaSha1, (binary = base64ToBytes(text)))
  }
  return encodeMessage(decodeOlderMessage(binary, message).message)
}

/** Length of a schema's hash. A stored document consists of this hash, a colon and the encoded message. */
const HASH_LENGTH = 40

export async function readMessage(storage: KeyValueStorage, key: string): Promise<Uint8Array | null> {
  const text = storage.getAsync ? await storage.getAsync(key) : storage.get(key)
  if (text === null) return null
  if (text[HASH_LENGTH] !== ':') return base64ToBytes(text)
  return convertToCurrentSchema(
    storage,
    base64ToBytes(text.slice(HASH_LENGTH + 1)),
    text.slice(0, HASH_LENGTH),
  )
}

export const writeMessage = (storage: KeyValueStorage, key: string, message: Uint8Array) =>
  writeText(storage, key, `${SCHEMA_SHA1}:${bytesToBase64(message)}`)

/** Waits until everything written so far is on disk. Throws if the browser can't save it. */
export async function flushToDisk(storage: KeyValueStorage): Promise<void> {
  try {
    await storage.flush?.()
  } catch (error) {
    const full = (error as { name?: string } | null)?.name === 'QuotaExceededError'
    throw full ? storageFullError() : new StoreError('io', "The browser couldn't keep the change")
  }
}

/** Returns the file key in a storage key such as `mirelo.meta.FILEKEY`. Returns null if the key isn't of this kind. */
export function parseFileKey(storageKey: string, recordKind: string): string | null {
  const start = `${KV_PREFIX}${recordKind}.`
  const fileKey = storageKey.startsWith(start) ? storageKey.slice(start.length).split('.')[0]! : null
  return isFileKey(fileKey) ? fileKey : null
}
