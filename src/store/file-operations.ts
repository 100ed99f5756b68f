import { copyFile, readdir, readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import {
  createRestoreMessage,
  NodeTable,
  newDocumentMessage,
  withoutLocalPublishingData,
} from '../shared/document/index.ts'
import {
  fileTooLargeError,
  hasUnexportableArtwork,
  type LocalCopy,
  MAX_FIG_BYTES,
} from '../shared/interchange/index.ts'
import type { PreviewRecord } from '../shared/preview/preview-package.ts'
import { composeSessionId, decodeMessage, encodeMessage } from '../shared/schema/index.ts'
import {
  type EditorType,
  type FileMeta,
  type FileSpace,
  type FilesRepository,
  isFileKey,
  type LocalCopyOutcome,
  StoreError,
  type ThumbnailRecord,
} from '../shared/store/index.ts'
import { NOTHING_CONVERTED } from '../shared/store/plain-documents.ts'
import type { LocalBlobs } from './blobs.ts'
import type { Clock } from './clock.ts'
import type { CommentsService } from './comments/service.ts'
import { ConvertedDocuments } from './converted-documents.ts'
import { atomicWrite } from './disk/atomic-files.ts'
import { decodeInCurrentSchema, encodeInCurrentSchema, readSnapshotFile } from './disk/snapshot-file.ts'
import { fileDetailsOf } from './file-details.ts'
import type { Documents } from './files/documents.ts'
import type { Timers } from './files/file-store.ts'
import { prepareImageReader } from './images-for-copy.ts'
import type { Interchange } from './interchange.ts'
import type { LibraryFiles } from './libraries/library-files.ts'
import type { LocalLibraries } from './libraries/local-libraries.ts'
import type { Log } from './log.ts'
import { readPngSize } from './png-size.ts'
import type { Owner } from './server.ts'
import { highestSessionNumber } from './session-numbers.ts'
import { refuseOrganisationFile } from './unavailable.ts'
import { versionDateLabel } from './versions.ts'
import type { WorkspaceDirs } from './workspace/load-from-disk.ts'
import type { WorkspaceModel } from './workspace/model.ts'
import { collectItemsInTrash, type FileOperations } from './workspace/repository.ts'
import {
  checkNewFileName,
  cleanEditorType,
  invalidInputError,
  newFileKey,
  newFileRecord,
} from './workspace/rules.ts'

interface OperationParts {
  dirs: WorkspaceDirs
  ws: WorkspaceModel
  documents: Documents
  libraries: LocalLibraries
  libraryStorage: LibraryFiles
  blobs: LocalBlobs
  comments: Pick<CommentsService, 'blobRefs'>
  interchange: Interchange
  clock: Clock
  log: Log
  timers: Timers
  refuseWhenClosed: () => void
}

const MAX_COPY_NAME_LENGTH = 300
/**
 * How long a blob, such as an image, is kept although no file refers to it. In ms. A new image is stored before the
 * change that adds it to a document.
 */
const UNUSED_BLOB_GRACE_MS = 60 * 60_000

/** Registers new files as drafts of the signed-in account. The cloud service then stores them too. */
export interface DraftRegistration {
  /**
   * Returns the fields that mark a new file as an account's draft. If the file is a copy, `source` is the key of the
   * original, and the copy gets the same owner.
   */
  createDraftFields(fileKey: string, source?: string): Partial<FileMeta> | null
  created(fileKey: string): Promise<void>
}

/**
 * Creates, copies, imports, exports and deletes files. These operations involve a file's record, its document and its
 * images.
 */
export class FileOperationsOnDisk implements FileOperations {
  newFiles: DraftRegistration | null = null
  /**
   * Functions that return ids of further blobs to keep, such as those of published previews and organisations'
   * libraries.
   */
  readonly otherBlobRefs: (() => Promise<Iterable<string>>)[] = []
  /** Returns the published previews of a file. */
  previewsOf: (fileKey: string) => Promise<readonly PreviewRecord[]> = async () => []
  #sweep: unknown = null
  readonly #convertedDocuments = new ConvertedDocuments()

  constructor(private readonly parts: OperationParts) {}

  filesRepository(owner: Owner): FilesRepository {
    const { documents, blobs, ws } = this.parts
    const { store, journal, snapshots, versions, extras } = documents
    const known = (fileKey: string) => ws.getMeta(fileKey).fileKey
    return {
      open: (fileKey, options = { mode: 'view' }) => documents.open(fileKey, options, owner),
      subscribe: (fileKey, fromSeq) => store.storedChangesAfter(fileKey, fromSeq),
      unsubscribe: async () => {},
      close: (fileKey, sessionID) => store.close(fileKey, sessionID, owner),
      reattach: (fileKey, sessionID, lastAcked) => store.reattach(fileKey, sessionID, lastAcked, owner),
      append: (fileKey, batch) => journal.append(fileKey, batch, owner),
      saveSnapshot: (fileKey, save) => snapshots.save(fileKey, save, owner),
      flush: (fileKey) => store.flush(fileKey),
      setUiState: (fileKey, patch) => extras.setUiState(fileKey, patch),
      setUndoHistory: (fileKey, history) => extras.setUndoHistory(fileKey, history),
      saveThumbnail: (fileKey, png, size) => extras.saveThumbnail(fileKey, png, size),
      listVersions: (fileKey) => versions.list(fileKey),
      createVersion: (fileKey, input) => versions.create(fileKey, input),
      updateVersion: (fileKey, id, patch) => versions.update(fileKey, id, patch),
      openVersion: (fileKey, id) => versions.open(fileKey, id),
      duplicateVersion: (fileKey, id) => this.duplicateVersion(fileKey, id),
      restoreDiff: (fileKey, id) => this.restoreDiff(fileKey, id),
      importLocalCopy: (path, folderId) => this.importLocalCopy(path, folderId),
      importFigBytes: async (bytes, name, folderId, org) => {
        refuseOrganisationFile(org)
        return this.importFigBytes(bytes, name, folderId ?? null)
      },
      exportLocalCopy: (fileKey, path, options) => this.exportLocalCopy(fileKey, path, options),
      needsPlainDocument: async (fileKey) => {
        const head = await documents.snapshots.compactToSnapshot(known(fileKey))
        return hasUnexportableArtwork(decodeInCurrentSchema(await readSnapshotFile(head.path)))
      },
      givePlainDocument: async (fileKey, plain) =>
        this.#convertedDocuments.setConvertedDocument(known(fileKey), plain),
      details: (fileKey) => this.fileDetails(fileKey),
      missingImages: async (fileKey) => {
        const here = await blobs.has(await extras.blobRefs(known(fileKey)))
        return here.filter((each) => !each).length
      },
      exportFigBytes: async (fileKey) => ({ bytes: (await this.#buildLocalCopy(fileKey)).bytes }),
    }
  }

  async createFile(input: {
    name?: string
    folderId?: string | null
    editorType?: EditorType
  }): Promise<FileMeta> {
    this.parts.refuseWhenClosed()
    const { ws, clock } = this.parts
    const folderId = this.#checkFolder(input?.folderId)
    const name = checkNewFileName(input?.name)
    // leave out default libraries that were deleted, unpublished or belong to another account on this device
    const libraries = ws.workspace.defaultLibraries.flatMap((key) => {
      const file = ws.files.get(key)
      return file && this.parts.libraries.isAvailableToUser(key) ? [{ libraryKey: key, name: file.name }] : []
    })
    const fileKey = newFileKey()
    await this.parts.documents.files.create(fileKey, newDocumentMessage({ libraries, thumbnail: true }), {
      blobRefs: [],
    })
    const meta = newFileRecord(fileKey, name, folderId, clock.now(), cleanEditorType(input?.editorType))
    meta.enabledLibraries = libraries.map((library) => library.libraryKey)
    return this.#addToWorkspace(meta)
  }

  #checkFolder(folderId: string | null | undefined): string | null {
    return folderId == null ? null : this.parts.ws.tree.requireUntrashedFolder(folderId).id
  }

  async #addToWorkspace(meta: FileMeta, sourceFileKey?: string): Promise<FileMeta> {
    const { ws, log } = this.parts
    const { fileKey } = meta
    const added = await ws.queue.run(() =>
      ws.addFile({ ...meta, ...this.newFiles?.createDraftFields(fileKey, sourceFileKey) }),
    )
    this.newFiles
      ?.created(fileKey)
      .catch((error) => log('warn', `${fileKey}: nobody else heard of it`, error))
    return added
  }

  async duplicateFile(
    fileKey: string,
    options: { name?: string; editorType?: EditorType } = {},
  ): Promise<FileMeta> {
    this.parts.refuseWhenClosed()
    const { ws, documents, clock } = this.parts
    const head = await documents.snapshots.compactToSnapshot(fileKey).catch(async (error) => {
      // if the file can no longer be opened, copy what can be recovered of its document
      const left = error?.code === 'corrupt' && (await documents.recoverDocument(fileKey))
      if (!left) throw error
      return left
    })
    const source = ws.getMeta(fileKey)
    const copyKey = newFileKey()
    if ('path' in head) await this.#copyDocument(copyKey, head)
    else {
      const nextLocal = 1 + highestSessionNumber(head, documents.files.deviceOrdinal)
      await documents.files.create(copyKey, withoutLocalPublishingData(head), { nextLocal })
    }
    const folderId = ws.isFolderTrashed(source.folderId) ? null : source.folderId
    const named = typeof options?.name === 'string' && options.name.trim().slice(0, MAX_COPY_NAME_LENGTH)
    const editorType = options?.editorType ? cleanEditorType(options.editorType) : source.editorType
    const meta = newFileRecord(copyKey, named || `${source.name} (Copy)`, folderId, clock.now(), editorType)
    meta.enabledLibraries = [...source.enabledLibraries]
    meta.thumbnail = await this.#copyThumbnail(fileKey, copyKey, source.thumbnail)
    return this.#addToWorkspace(meta, fileKey)
  }

  async duplicateVersion(fileKey: string, id: string): Promise<FileMeta> {
    this.parts.refuseWhenClosed()
    const { ws, documents, clock } = this.parts
    const { record, path, sha1 } = await documents.versions.get(fileKey, id)
    // copying a version must work even if the current document can't be read, because the versions are then the only
    // intact copies
    const nextLocal = await documents.store
      .on(fileKey, (head) => head.state.sessions.nextLocal)
      .catch(() => undefined)
    const source = ws.getMeta(fileKey)
    const copyKey = newFileKey()
    await this.#copyDocument(copyKey, { ...record, path, sha1, nextLocal })
    const name = `${source.name} (${record.title ?? versionDateLabel(record.createdAt)})`
    const meta = newFileRecord(copyKey, name, null, clock.now(), source.editorType)
    meta.enabledLibraries = [...source.enabledLibraries]
    return this.#addToWorkspace(meta, fileKey)
  }

  /**
   * Creates the first snapshot of a copied document. The snapshot file is copied unchanged, unless the document has
   * published components or styles. These need new keys in a copy.
   */
  async #copyDocument(
    copyKey: string,
    source: {
      path: string
      /**
       * Checksum of a version's snapshot. Missing for the current document, whose snapshot file can be rewritten at any
       * time.
       */
      sha1?: string | undefined
      blobRefs: string[]
      derivedDataVersion?: number
      nextLocal?: number | undefined
    },
  ) {
    const { files } = this.parts.documents
    const { path, sha1 } = source
    const message = decodeInCurrentSchema(await readSnapshotFile(path, sha1))
    const copy = withoutLocalPublishingData(message)
    const { blobRefs, derivedDataVersion } = source
    // layer ids contain a session number; continue after the highest one, so that new layers don't get the ids of
    // copied layers
    const nextLocal = Math.max(source.nextLocal ?? 1, 1 + highestSessionNumber(copy, files.deviceOrdinal))
    if (copy === message) {
      await files.createFromSnapshot(copyKey, path, { blobRefs, derivedDataVersion, nextLocal })
    } else {
      await files.create(copyKey, copy, { blobRefs, nextLocal })
    }
  }

  async #copyThumbnail(
    from: string,
    to: string,
    thumbnail: ThumbnailRecord | null,
  ): Promise<ThumbnailRecord | null> {
    if (!thumbnail) return null
    const path = (key: string) => join(this.parts.dirs.files, key, 'thumbnail.png')
    return copyFile(path(from), path(to)).then(
      () => ({ ...thumbnail, version: 1 }),
      () => null,
    )
  }

  async restoreDiff(fileKey: string, id: string): Promise<Uint8Array> {
    const { versions, snapshots } = this.parts.documents
    const { path, sha1 } = await versions.get(fileKey, id)
    const target = NodeTable.fromMessage(decodeInCurrentSchema(await readSnapshotFile(path, sha1)))
    // Read the document before saving it as a version. Restoring then only removes layers that this version contains,
    // and layers that are drawn in between stay in the file.
    const { table } = await snapshots.readCurrentTable(fileKey)
    await snapshots.saveVersionIfEdited(fileKey)
    return encodeMessage(createRestoreMessage(table, target))
  }

  async importLocalCopy(path: string, folderId: string | null): Promise<FileMeta> {
    this.parts.refuseWhenClosed()
    if (typeof path !== 'string' || !path) throw invalidInputError('importLocalCopy needs a path')
    const checked = this.#checkFolder(folderId)
    let bytes: Uint8Array
    try {
      const file = await stat(path)
      // reading a pipe or a device would never end
      if (!file.isFile()) throw new Error('it is no file')
      if (file.size > MAX_FIG_BYTES) throw fileTooLargeError()
      bytes = await readFile(path)
    } catch (error) {
      if (error instanceof StoreError) throw error
      throw new StoreError('not-found', `Couldn't read ${path}: ${(error as Error).message}`)
    }
    return this.#importFig(bytes, path, checked)
  }

  /** Imports a `.fig` file. With `space`, the new file belongs to an organisation. */
  async importFigBytes(
    bytes: Uint8Array,
    name: string,
    folderId: string | null,
    space?: FileSpace,
  ): Promise<FileMeta> {
    this.parts.refuseWhenClosed()
    if (!(bytes instanceof Uint8Array)) throw invalidInputError("importFigBytes needs the file's bytes")
    return this.#importFig(bytes, typeof name === 'string' ? name : '', this.#checkFolder(folderId), space)
  }

  async #importFig(
    bytes: Uint8Array,
    name: string,
    folderId: string | null,
    space?: FileSpace,
  ): Promise<FileMeta> {
    const { documents, interchange, blobs, clock, dirs, log } = this.parts
    const sessionID = composeSessionId(documents.files.deviceOrdinal, 1)
    const prepared = await interchange.prepareImport(bytes, { name, sessionID })
    for (const image of prepared.images.values()) await blobs.put(image)
    const fileKey = newFileKey()
    await documents.files.create(fileKey, decodeMessage(prepared.message), {
      blobRefs: prepared.blobRefs,
      nextLocal: 2,
    })
    const meta = newFileRecord(fileKey, prepared.name, folderId, clock.now())
    meta.importedFrom = { kind: 'fig', name: prepared.name }
    const size = prepared.thumbnail && readPngSize(prepared.thumbnail)
    if (size) {
      await atomicWrite(dirs.tmp, join(dirs.files, fileKey, 'thumbnail.png'), prepared.thumbnail!)
      meta.thumbnail = { version: 1, ...size }
    }
    const { report } = prepared
    if (report) log('info', `imported ${prepared.name}: ${report.nodesIn} → ${report.nodesOut} nodes`)
    const added = space
      ? await this.parts.ws.queue.run(() => this.parts.ws.addFile({ ...meta, space }))
      : await this.#addToWorkspace(meta)
    await documents.versions.add(fileKey, { kind: 'import' })
    return added
  }

  async exportLocalCopy(
    fileKey: string,
    path: string,
    options?: { partial?: boolean; awaits?: boolean },
  ): Promise<LocalCopyOutcome> {
    this.parts.refuseWhenClosed()
    if (typeof path !== 'string' || !path) throw invalidInputError('exportLocalCopy needs a path')
    if (options?.awaits) await this.#convertedDocuments.waitForConversion(fileKey)
    const turned = this.#convertedDocuments.convertedDocumentOf(fileKey)?.turned ?? NOTHING_CONVERTED
    const { bytes, images, missing } = await this.#buildLocalCopy(fileKey, !options?.partial)
    // create the temporary file next to the target, since the workspace's own temporary folder may be on another volume
    await atomicWrite(join(path, '..'), path, bytes)
    return { bytes: bytes.length, images, missing, turned }
  }

  async #buildLocalCopy(fileKey: string, waitsForImages = true): Promise<LocalCopy> {
    const { documents, ws, dirs, blobs, clock, interchange } = this.parts
    const head = await documents.snapshots.compactToSnapshot(fileKey)
    const plain = this.#convertedDocuments.convertedDocumentOf(fileKey)?.document
    return interchange.writeLocalCopy({
      message: plain ?? encodeInCurrentSchema(await readSnapshotFile(head.path)),
      meta: ws.getMeta(fileKey),
      thumbnail: await readFile(join(dirs.files, fileKey, 'thumbnail.png')).catch(() => null),
      blobRefs: head.blobRefs,
      blob: await prepareImageReader(blobs, head.blobRefs, waitsForImages),
      now: clock.now(),
    })
  }

  async fileDetails(fileKey: string) {
    const { documents, ws, blobs } = this.parts
    const { extras, versions } = documents
    const meta = structuredClone(ws.getMeta(fileKey))
    const documentHere = await extras.hasDocument(fileKey)
    const refs = new Set(
      documentHere ? [...(await extras.blobRefs(fileKey)), ...(await versions.blobRefs(fileKey))] : [],
    )
    const previews = await this.#previewUsage(fileKey, refs)
    if (!documentHere) {
      const disk = { document: 0, versions: 0, thumbnail: 0, frames: [] }
      return fileDetailsOf({ meta, documentHere, disk, versions: [], blobs: [], previews })
    }
    return fileDetailsOf({
      meta,
      documentHere,
      disk: await extras.diskUsage(fileKey),
      versions: await versions.list(fileKey),
      blobs: await blobs.stat([...refs]),
      previews,
    })
  }

  /**
   * Returns the number, dates and total size of a file's published previews. The size leaves out the images in
   * `countedBlobs`, because the size of the file itself already includes them.
   */
  async #previewUsage(fileKey: string, countedBlobs: ReadonlySet<string>) {
    const records = await this.previewsOf(fileKey)
    const shown = new Set(records.flatMap(({ blobRefs }) => blobRefs))
    const sizes = await this.parts.blobs.stat([...shown].filter((id) => !countedBlobs.has(id)))
    return {
      count: records.length,
      at: records.map(({ updatedAt }) => updatedAt),
      bytes: sizes.reduce((sum, blob) => sum + (blob?.size ?? 0), 0),
    }
  }

  async emptyTrash(): Promise<void> {
    this.parts.refuseWhenClosed()
    await this.deleteItems(collectItemsInTrash(this.parts.ws))
  }

  async deleteItems({ files, folders }: { files: string[]; folders: string[] }): Promise<void> {
    const { ws, documents, libraries, log } = this.parts
    for (const fileKey of files) {
      await documents.extras.deleteFolder(fileKey)
      // Remove the file from the lists of libraries and files last. On a full disk, these lists can only be saved after
      // the file's data is deleted. An entry for a deleted file is harmless.
      await libraries
        .deleteLibrary(fileKey)
        .catch((error) => log('warn', `${fileKey}: forgetting its library`, error))
      await ws.queue
        .run(() => ws.removeFileRecord(fileKey))
        .catch((error) => log('warn', `${fileKey}: forgetting it in lists`, error))
    }
    for (const id of ws.tree.sortOutermostFirst(folders).reverse())
      await ws.queue.run(() => ws.tree.deleteFolder(id))
    if (files.length > 0) this.scheduleBlobCleanup(0)
  }

  scheduleBlobCleanup(delayMs: number): void {
    const { timers, log } = this.parts
    timers.clearTimeout(this.#sweep)
    this.#sweep = timers.setTimeout(() => {
      this.deleteUnusedBlobs().catch((error) => log('warn', 'blob GC stopped; nothing was deleted', error))
    }, delayMs)
  }

  close(): void {
    this.parts.timers.clearTimeout(this.#sweep)
  }

  /**
   * Deletes images and other blobs that nothing refers to. If any list of references can't be read, deletes nothing,
   * because the blobs in that list may still be needed.
   */
  async deleteUnusedBlobs(): Promise<{ live: number; deleted: number; kept: number }> {
    const { dirs, documents, libraryStorage, blobs, comments, clock, log } = this.parts
    const live = await libraryStorage.blobRefs()
    for (const refs of this.otherBlobRefs) for (const id of await refs()) live.add(id)
    // go through the folders instead of the workspace's records, so that a file keeps its images even if its record
    // can't be read
    for (const fileKey of (await readdir(dirs.files)).filter(isFileKey)) {
      for (const id of await documents.extras.blobRefs(fileKey, { retired: true })) live.add(id)
      for (const id of await documents.versions.blobRefs(fileKey)) live.add(id)
      for (const id of await comments.blobRefs(fileKey)) live.add(id)
    }
    const { deleted, kept } = await blobs.deleteUnused(live, clock.now(), UNUSED_BLOB_GRACE_MS)
    if (deleted > 0) log('info', `blob GC deleted ${deleted} blobs`)
    return { live: live.size, deleted, kept }
  }
}
