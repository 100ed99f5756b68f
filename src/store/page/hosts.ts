import { isZstd, readCanvasChunks } from '../../shared/container/index.ts'
import { bytesEqual, decodeForeignMessage, messageImageHashes } from '../../shared/document/index.ts'
import { decodeMessage, encodeMessage, type Message, SCHEMA_BINARY } from '../../shared/schema/index.ts'
import { type FileMeta, StoreError } from '../../shared/store/index.ts'
import { messagesOf } from '../batches.ts'
import { createDraftsHost, type DraftsHost } from '../hosts/drafts-host.ts'
import { parseReceivedDocument } from '../hosts/received-document.ts'
import { highestSessionNumber } from '../session-numbers.ts'
import type { FileData, PageFile } from './files.ts'
import { inflateRaw } from './inflate.ts'
import { lockFile } from './locks.ts'
import { type FileRecord, flushToDisk, KEYS, parseRecord, readMessage, writeRecord } from './records.ts'
import { KV_PREFIX } from './storage.ts'
import type { StoreInPage } from './store.ts'

/**
 * Storage limit for documents of cloud drafts, in bytes. Browsers give websites less space than a desktop application
 * has.
 */
const CACHE_LIMIT_BYTES = 1024 ** 3

/** Data that stays in the browser when a file's document is removed, so that no session number is used twice. */
interface Kept {
  nextLocal: number
}

/** Gives the cloud service's client access to the store in a browser page. */
export class CloudHostsInPage {
  constructor(private readonly store: StoreInPage) {}

  createPersonalDraftsHost(): DraftsHost {
    const { store } = this
    const { storage, files, libraries, documents } = store
    return createDraftsHost(store.ws, {
      log: store.log,
      setTimeout: (run, ms) => setTimeout(run, ms),
      clearTimeout: (timer) => clearTimeout(timer as number | undefined),
      prepareFolder: async () => {},
      deleteFile: (fileKey) => store.deleteItems({ files: [fileKey], folders: [] }),
      removeDocument: (fileKey) => this.evictDocument(fileKey),
      documentSize: async (fileKey) => this.#documentSize(fileKey),
      isOpen: (fileKey) => files.isOpen(fileKey),
      isLibrary: (fileKey) => libraries.records.has(fileKey),
      hasLocalVersions: (fileKey) => files.run(fileKey, (_, { record }) => record.versions.length > 0),
      headSnapshot: async (fileKey) => (await documents.compactToSnapshot(fileKey)).message,
      lastChangeSeq: async (fileKey) => (await files.changesAfter(fileKey, 0)).headSeq,
      load: async () => parseRecord(storage.get(KEYS.cloud)) ?? { limitBytes: CACHE_LIMIT_BYTES },
      async save(state) {
        writeRecord(storage, KEYS.cloud, state)
        await flushToDisk(storage)
      },
    })
  }

  #size(key: string): number {
    const { storage } = this.store
    return storage.sizeOf ? storage.sizeOf(key) : (storage.get(key)?.length ?? 0)
  }

  /**
   * Returns the size of a file's document in bytes. It is stored as base64 text, which is a third longer than the data.
   */
  #documentSize(fileKey: string): number {
    const { storage } = this.store
    const record = parseRecord<FileRecord>(storage.get(KEYS.file(fileKey)))
    if (!record) return 0
    const keys = [
      ...storage.keys(KEYS.snapshots(fileKey)),
      ...storage.keys(KEYS.frames(fileKey)),
      ...record.blobRefs.map((id) => KEYS.blob(id)),
    ]
    const encoded = keys.reduce((sum, key) => sum + this.#size(key), 0)
    return Math.round(encoded * 0.75) + this.#size(KEYS.file(fileKey))
  }

  /**
   * Removes a document from the browser to free space. The file's record and thumbnail stay, and the document can be
   * downloaded again.
   */
  async evictDocument(fileKey: string): Promise<void> {
    const { files } = this.store
    if (!files.has(fileKey)) return
    const lock = files.isOpen(fileKey) ? null : await lockFile(fileKey)
    if (!lock) throw new StoreError('invalid', 'The file is open')
    try {
      await this.#removeDocument(fileKey)
    } finally {
      lock.release()
    }
  }

  async #removeDocument(fileKey: string): Promise<void> {
    const { files, storage } = this.store
    const record = await files.run(fileKey, (_, data) => structuredClone(data.record))
    writeRecord(storage, KEYS.kept(fileKey), { nextLocal: record.nextLocal } satisfies Kept)
    await files.remove(fileKey)
    const refs = [...record.blobRefs, ...record.versions.flatMap((version) => version.blobRefs)]
    await this.deleteUnusedBlobs(new Set(refs))
    await flushToDisk(storage)
  }

  /**
   * Deletes the candidates among the stored images that nothing refers to any more: no file, library, comment, branch
   * or other record.
   */
  async deleteUnusedBlobs(candidateIds: Set<string>): Promise<void> {
    const { storage } = this.store
    const left = new Set(candidateIds)
    const documents = ['blob.', 'snapshot.', 'version.', 'frame.', 'libasset.'].map(
      (kind) => KV_PREFIX + kind,
    )
    for (const key of storage.keys(KV_PREFIX)) {
      if (left.size === 0) return
      // skip documents, since their images are also listed in the files' records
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

  async saveCloudDocument(fileKey: string, snapshot: Uint8Array): Promise<void> {
    const { files, documents, storage, ws } = this.store
    ws.getMeta(fileKey)
    const { table } = parseReceivedDocument('cloud', snapshot)
    const kept = parseRecord<Kept>(storage.get(KEYS.kept(fileKey)))
    const nextLocal = Math.max(
      kept?.nextLocal ?? 1,
      1 + highestSessionNumber(table, this.store.deviceOrdinal),
    )
    if (files.has(fileKey)) return documents.replaceDocument(fileKey, snapshot, table, nextLocal)
    await files.saveNewFile(fileKey, snapshot, {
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
   * Returns the document as messages, but without the changes in `skip`. Returns null if one of these is already part
   * of the snapshot. Call this only from a task in the file's queue.
   */
  async messagesWithout(
    { key }: PageFile,
    { record, frames }: FileData,
    skip: readonly number[],
  ): Promise<Iterable<Message> | null> {
    if (skip.some((seq) => seq <= record.snapshotSeq)) return null
    return messagesOf(await this.store.files.readSnapshot(key, record), frames, skip)
  }

  /**
   * Decodes the stored content of a library component. If another version of the application wrote it, it is converted
   * to the current schema.
   */
  async decodeLibraryAsset(bytes: Uint8Array): Promise<Uint8Array> {
    const { chunks } = readCanvasChunks(bytes)
    if (chunks.length < 2) throw new StoreError('corrupt', 'A library payload is not a snapshot container')
    const [schema, message] = await Promise.all(chunks.slice(0, 2).map(inflateChunk))
    if (bytesEqual(schema!, SCHEMA_BINARY)) return message!
    return encodeMessage(decodeForeignMessage(schema!, message!).message)
  }

  /**
   * Creates the file of a branch from a version of the main file. The branch gets a separate block of session numbers,
   * so that its new layers never get the same ids as new layers in the main file.
   */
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
    const { message: snapshot } = await this.store.documents.readVersion(fromFileKey, versionId)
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

async function inflateChunk(chunk: Uint8Array): Promise<Uint8Array> {
  if (isZstd(chunk)) throw new StoreError('unsupported-format', 'This library payload needs a zstd decoder')
  return inflateRaw(chunk)
}
