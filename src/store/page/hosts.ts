import { isZstd, readCanvasChunks } from '../../shared/container/index.ts'
import { bytesEqual, decodeAnySchema, messageImageHashes } from '../../shared/document/index.ts'
import { decodeMessage, encodeMessage, type Message, SCHEMA_BINARY } from '../../shared/schema/index.ts'
import { type FileMeta, StoreError } from '../../shared/store/index.ts'
import { messagesOf } from '../batches.ts'
import { highestCounter } from '../counters.ts'
import { type PersonalHost, personalHost } from '../hosts/personal.ts'
import { receivedDocument } from '../hosts/received.ts'
import type { FileData, PageFile } from './files.ts'
import { inflateRaw } from './inflate.ts'
import { lockFile } from './locks.ts'
import { type FileRecord, KEYS, readMessage, readRecord, settled, writeRecord } from './records.ts'
import { KV_PREFIX } from './storage.ts'
import type { MemoryStore } from './store.ts'

/** A browser gives a site less room than a disk has. */
const CACHE_LIMIT_BYTES = 1024 ** 3

/** What stays of a file whose document left the browser. */
interface Kept {
  nextLocal: number
}

/** What the page's store offers the services that run in the page. */
export class PageHosts {
  constructor(private readonly store: MemoryStore) {}

  personal(): PersonalHost {
    const { store } = this
    const { storage, files, libraries, documents } = store
    return personalHost(store.ws, {
      log: store.log,
      setTimeout: (run, ms) => setTimeout(run, ms),
      clearTimeout: (timer) => clearTimeout(timer as number | undefined),
      makePlace: async () => {},
      forget: (fileKey) => store.deleteItems({ files: [fileKey], folders: [] }),
      dropDocument: (fileKey) => this.dropDocument(fileKey),
      documentSize: async (fileKey) => this.#documentSize(fileKey),
      isOpen: (fileKey) => files.isOpen(fileKey),
      isLibrary: (fileKey) => libraries.records.has(fileKey),
      hasOwnPast: (fileKey) => files.run(fileKey, (_, { record }) => record.versions.length > 0),
      headSnapshot: async (fileKey) => (await documents.headSnapshot(fileKey)).message,
      headSeq: async (fileKey) => (await files.changesAfter(fileKey, 0)).headSeq,
      load: async () => readRecord(storage.get(KEYS.cloud)) ?? { limitBytes: CACHE_LIMIT_BYTES },
      async save(state) {
        writeRecord(storage, KEYS.cloud, state)
        await settled(storage)
      },
    })
  }

  #size(key: string): number {
    const { storage } = this.store
    return storage.sizeOf ? storage.sizeOf(key) : (storage.get(key)?.length ?? 0)
  }

  /** Bytes; what is kept as base64 takes four characters for three of them. */
  #documentSize(fileKey: string): number {
    const { storage } = this.store
    const record = readRecord<FileRecord>(storage.get(KEYS.file(fileKey)))
    if (!record) return 0
    const keys = [
      ...storage.keys(KEYS.snapshots(fileKey)),
      ...storage.keys(KEYS.frames(fileKey)),
      ...record.blobRefs.map((id) => KEYS.blob(id)),
    ]
    const encoded = keys.reduce((sum, key) => sum + this.#size(key), 0)
    return Math.round(encoded * 0.75) + this.#size(KEYS.file(fileKey))
  }

  /** The document leaves the browser, its record and thumbnail stay; a later download brings it back. */
  async dropDocument(fileKey: string): Promise<void> {
    const { files } = this.store
    if (!files.has(fileKey)) return
    const lock = files.isOpen(fileKey) ? null : await lockFile(fileKey)
    if (!lock) throw new StoreError('invalid', 'The file is open')
    try {
      await this.#drop(fileKey)
    } finally {
      lock.release()
    }
  }

  async #drop(fileKey: string): Promise<void> {
    const { files, storage } = this.store
    const record = await files.run(fileKey, (_, data) => structuredClone(data.record))
    writeRecord(storage, KEYS.kept(fileKey), { nextLocal: record.nextLocal } satisfies Kept)
    await files.remove(fileKey)
    const refs = [...record.blobRefs, ...record.versions.flatMap((version) => version.blobRefs)]
    await this.dropUnusedBlobs(new Set(refs))
    await settled(storage)
  }

  /** Removes those of the candidates that no record names: files, libraries, comments, branches and the rest. */
  async dropUnusedBlobs(candidates: Set<string>): Promise<void> {
    const { storage } = this.store
    const left = new Set(candidates)
    const documents = ['blob.', 'snapshot.', 'version.', 'frame.', 'libasset.'].map(
      (kind) => KV_PREFIX + kind,
    )
    for (const key of storage.keys(KV_PREFIX)) {
      if (left.size === 0) return
      // what documents refer to stands in their files' records
      if (documents.some((prefix) => key.startsWith(prefix))) continue
      const text = storage.get(key)
      for (const id of left) if (text?.includes(id)) left.delete(id)
    }
    for (const key of storage.keys(KEYS.libraryAssets('').slice(0, -1))) {
      if (left.size === 0) return
      const payload = await readMessage(storage, key)
      for (const id of payload ? messageImageHashes(decodeMessage(payload)) : []) left.delete(id)
    }
    for (const id of left) storage.remove(KEYS.blob(id))
  }

  async fillCloudFile(fileKey: string, snapshot: Uint8Array): Promise<void> {
    const { files, documents, storage, ws } = this.store
    ws.getMeta(fileKey)
    const { table } = receivedDocument('cloud', snapshot)
    const kept = readRecord<Kept>(storage.get(KEYS.kept(fileKey)))
    const nextLocal = Math.max(kept?.nextLocal ?? 1, 1 + highestCounter(table, this.store.deviceOrdinal))
    if (files.has(fileKey)) return documents.replace(fileKey, snapshot, table, nextLocal)
    await files.create(fileKey, snapshot, {
      snapshotSeq: 0,
      ...(table.derivedDataVersion ? { derivedDataVersion: table.derivedDataVersion } : {}),
      nextLocal,
      lastBatchSeq: {},
      versions: [],
      ui: null,
      blobRefs: [...table.imageHashes()].sort(),
    })
    storage.remove(KEYS.kept(fileKey))
  }

  /**
   * The document without the frames in `skip`, as messages; null when one of them is in the snapshot already. For a task
   * that runs in the file's queue.
   */
  async messagesWithout(
    { key }: PageFile,
    { record, frames }: FileData,
    skip: readonly number[],
  ): Promise<Iterable<Message> | null> {
    if (skip.some((seq) => seq <= record.snapshotSeq)) return null
    return messagesOf(await this.store.files.snapshotOf(key, record), frames, skip)
  }

  /** A library's payload as a message of the current schema. */
  async decodePayload(bytes: Uint8Array): Promise<Uint8Array> {
    const { chunks } = readCanvasChunks(bytes)
    if (chunks.length < 2) throw new StoreError('corrupt', 'A library payload is not a snapshot container')
    const [schema, message] = await Promise.all(chunks.slice(0, 2).map(inflate))
    if (bytesEqual(schema!, SCHEMA_BINARY)) return message!
    return encodeMessage(decodeAnySchema(schema!, message!).message)
  }

  /** A branch's working file: a version of the main file, with session numbers of its own block. */
  async createBranchFile(input: {
    fromFileKey: string
    versionId: string
    name: string
    folderId: string | null
    sessions: { start: number; end: number }
    branch: NonNullable<FileMeta['branch']>
    enabledLibraries?: string[]
  }): Promise<FileMeta> {
    const { fromFileKey, versionId, sessions, ...rest } = input
    const { message: snapshot } = await this.store.documents.version(fromFileKey, versionId)
    const meta = await this.store.addFile({
      ...rest,
      snapshot,
      nextLocal: sessions.start,
      exactCounter: true,
    })
    await this.store.files.run(meta.fileKey, async (file, data) => {
      data.record.blockEnd = sessions.end
      await this.store.files.save(file, data)
    })
    return meta
  }
}

async function inflate(chunk: Uint8Array): Promise<Uint8Array> {
  if (isZstd(chunk)) throw new StoreError('unsupported-format', 'This library payload needs a zstd decoder')
  return inflateRaw(chunk)
}
