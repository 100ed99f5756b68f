/*
 * Assembles the store that runs inside a page, and handles the work that involves several of its
 * parts. `open` loads the workspace's records, sets the clock and then constructs the store; `api`
 * wraps it for one connection. New, copied and imported files all go through `addFile`, which
 * saves the document before the record that lists it. Changes to records made through
 * `changeRecords` run in the workspace's queue and are flushed before they resolve. Writes by
 * other pages arrive through the storage's `watch` until `dispose` is called.
 */
import { NodeTable, newDocumentMessage, withoutLocalPublishingData } from '../../shared/document/index.ts'
import { composeSessionId, decodeMessage, encodeMessage } from '../../shared/schema/index.ts'
import { Emitter } from '../../shared/store/emitter.ts'
import {
  type EditorType,
  type FileMeta,
  type FolderRecord,
  isFileKey,
  type ServiceEvent,
  type StoreRepositories,
  type WorkspacePrefs,
  type WorkspaceRecord,
} from '../../shared/store/index.ts'
import { type Clock, HlcClock, systemClock } from '../clock.ts'
import { ConvertedDocuments } from '../converted-documents.ts'
import { fileDetailsOf } from '../file-details.ts'
import type { DraftRegistration } from '../file-operations.ts'
import { prepareImageReader } from '../images-for-copy.ts'
import { type Interchange, interchange as ownInterchange } from '../interchange.ts'
import { LocalLibraries } from '../libraries/local-libraries.ts'
import { createLocalOnlyRouter } from '../libraries/router.ts'
import { consoleLog, type Log } from '../log.ts'
import { readPngSize, requireThumbnailSize } from '../png-size.ts'
import type { StoreExtension } from '../root.ts'
import type { ChangesAfter, Owner, ServedStore } from '../server.ts'
import { TEXTS_BESIDE_DOCUMENTS } from '../service.ts'
import { openServices, type Services, serviceCalls } from '../services.ts'
import { highestSessionNumber } from '../session-numbers.ts'
import { fillMissingRepositories } from '../unavailable.ts'
import { versionDateLabel } from '../versions.ts'
import { WorkspaceModel } from '../workspace/model.ts'
import { collectItemsInTrash, createWorkspaceRepository } from '../workspace/repository.ts'
import {
  checkNewFileName,
  cleanEditorType,
  defaultPrefs,
  invalidInputError,
  newFileKey,
  newFileRecord,
  newWorkspaceRecord,
} from '../workspace/rules.ts'
import { PageBlobs } from './blobs.ts'
import { PageDocuments } from './documents.ts'
import { PageFiles } from './files.ts'
import { applyOtherPageWrite } from './follow-other-pages.ts'
import { CloudHostsInPage } from './hosts.ts'
import { LibraryStorageInPage } from './library-storage.ts'
import {
  flushToDisk,
  KEYS,
  parseRecord,
  type StoredImage,
  saveCurrentSchema,
  writeRecord,
} from './records.ts'
import { createFilesRepository } from './repository.ts'
import { createServiceStorage } from './service-storage.ts'
import { type KeyValueStorage, memoryStorage } from './storage.ts'

/**
 * `teamName` and `seed` only matter if the storage has no readable workspace record yet. Without
 * `storage`, everything is lost when the page closes.
 */
export interface MemoryStoreOptions {
  storage?: KeyValueStorage
  clock?: Clock
  teamName?: string
  log?: Log
  /** Reads and writes `.fig` files. */
  interchange?: Interchange
  /** Adds the first files to a new workspace. */
  seed?: (store: StoreInPage) => Promise<void>
}

/**
 * What `addFile` needs to create a file. A file with `isReceived`, `space`, `branch` or `cloud`
 * set isn't registered as a new draft.
 */
export interface NewPageFile {
  fileKey?: string
  /** Set for a file that was received from the cloud service. It needn't be registered there. */
  isReceived?: true
  name: string
  folderId: string | null
  /** The whole document as an encoded message. */
  snapshot: Uint8Array
  nextLocal?: number
  /**
   * Whether sessions start exactly at `nextLocal`, even if the document contains higher numbers. A branch's numbers are
   * reserved for it.
   */
  exactCounter?: boolean
  thumbnail?: StoredImage | null
  thumbSize?: { width: number; height: number }
  editorType?: EditorType
  importedFrom?: FileMeta['importedFrom']
  space?: FileMeta['space']
  invitedTo?: FileMeta['invitedTo']
  branch?: FileMeta['branch']
  /** The account that the file is a draft of, if known. */
  cloud?: FileMeta['cloud']
  enabledLibraries?: string[]
  /** Key of the file that this one is a copy of. */
  source?: string
}

/** Device number in all session ids, until the cloud service assigns another. */
const FIRST_DEVICE = 1
/**
 * A longer name that the caller chose for a copy is cut to this many characters, not refused.
 */
const LONGEST_COPY_NAME = 300

/**
 * The store inside a browser page. It handles the same calls as the store process, but keeps everything in a key-value
 * storage.
 */
export class StoreInPage implements ServedStore {
  readonly services: Services
  readonly serviceEvents = new Emitter<ServiceEvent>()
  /** Emits the key of each file whose thumbnail has changed. */
  readonly thumbnails = new Emitter<string>()
  readonly files: PageFiles
  readonly documents: PageDocuments
  readonly blobs: PageBlobs
  readonly libraries: LocalLibraries
  /** Access to this store for the cloud service's client. */
  readonly hosts = new CloudHostsInPage(this)
  /** Registers new files as drafts of the signed-in account. */
  newFiles: DraftRegistration | null = null
  extension: Pick<StoreExtension, 'serve'> | null = null
  #unwatch: () => void

  /**
   * Private, because the records must be read and the clock set before a store can exist. Use
   * `open`.
   */
  private constructor(
    readonly storage: KeyValueStorage,
    readonly ws: WorkspaceModel,
    private readonly hlc: HlcClock,
    readonly log: Log,
    private readonly interchange: Interchange,
    public deviceOrdinal: number,
  ) {
    this.files = new PageFiles({
      storage,
      workspace: ws,
      hlc,
      log,
      // A function and not a value, because `setDeviceOrdinal` can change the number while the
      // store is running.
      deviceOrdinal: () => this.deviceOrdinal,
    })
    this.documents = new PageDocuments(this.files)
    this.blobs = new PageBlobs(storage)
    // One object serves both as the libraries' storage and as the source of the records that they
    // start with.
    const libraryStorage = new LibraryStorageInPage(storage)
    this.libraries = new LocalLibraries({
      libraryStorage,
      records: libraryStorage.load(),
      moved: libraryStorage.loadReplacements(),
      workspace: ws,
      hlc,
      log,
      putBlob: (bytes, hint) => this.blobs.put(bytes, hint),
      addVersion: (fileKey, version) => this.documents.addVersion(fileKey, version),
    })
    this.libraries.events.on((d) => this.serviceEvents.emit({ topic: 'library', d }))
    this.services = openServices(createServiceStorage(storage, { ws, log }), (event) =>
      this.serviceEvents.emit(event),
    )
    // Comes last, because a write by another page is applied to the whole store, so its parts must
    // exist by then.
    this.#unwatch = storage.watch((key, value) => applyOtherPageWrite(this, key, value))
  }

  static async open(options: MemoryStoreOptions = {}): Promise<StoreInPage> {
    const { storage = memoryStorage(), clock = systemClock, log = consoleLog } = options
    // A missing, unreadable or zero number falls back to the first device: null and '0' become 0
    // and 'x' becomes NaN, which all give 1, while '7' gives 7.
    const deviceOrdinal = Number(storage.get(KEYS.device)) || FIRST_DEVICE
    const hlc = new HlcClock(deviceOrdinal, clock)
    saveCurrentSchema(storage)
    const stored = parseRecord<WorkspaceRecord>(storage.get(KEYS.workspace))
    // Reads the records under a prefix and skips those that can't be parsed, so one damaged record
    // doesn't keep the store from opening.
    const records = <T>(prefix: string) =>
      storage.keys(prefix).flatMap((key) => parseRecord<T>(storage.get(key)) ?? [])
    // Stored preferences are laid over the defaults, so a preference that was added later still
    // has a value. Files without a document are kept only if the cloud has them.
    const ws = new WorkspaceModel({
      workspace: stored ?? newWorkspaceRecord(clock.now(), options.teamName),
      prefs: { ...defaultPrefs(), ...parseRecord<WorkspacePrefs>(storage.get(KEYS.prefs)) },
      folders: records<FolderRecord>(KEYS.folder('')).filter((folder) => folder.id),
      files: records<FileMeta>(KEYS.meta('')).flatMap((meta) => toOpenableRecords(storage, meta)),
      clock,
      hlc,
      writer: createRecordWriter(storage),
    })
    // The clock moves past the stamps that it observes. Without this, a change made now could get
    // an older stamp than a stored one if the system clock was set back, and lose against it.
    for (const record of [ws.workspace, ...ws.folders.values(), ...ws.files.values()]) {
      for (const stamp of Object.values(record._clk)) hlc.observe(stamp)
    }
    const store = new StoreInPage(storage, ws, hlc, log, options.interchange ?? ownInterchange, deviceOrdinal)
    // The records are written before `seed` runs, because seeding adds files to this workspace. A
    // failed flush is only logged, but an error in `seed` makes `open` fail.
    if (!stored) {
      writeRecord(storage, KEYS.workspace, ws.workspace)
      writeRecord(storage, KEYS.prefs, ws.prefs)
      await options.seed?.(store)
      // if the browser can't save anything, the page still works until it is closed
      await flushToDisk(storage).catch((error) =>
        log('warn', "nothing can be kept in this browser's storage", error),
      )
    }
    return store
  }

  get workspaceEvents() {
    return this.ws.events
  }

  get fileChanges() {
    return this.files.changes
  }

  changesAfter(fileKey: string, fromSeq: number): Promise<ChangesAfter> {
    return this.files.changesAfter(fileKey, fromSeq)
  }

  endSessionsOf(owner: Owner): Promise<void> {
    return this.files.endSessionsOf(owner)
  }

  /**
   * Sets the device number that the cloud service assigned to this browser. It becomes part of new session ids and
   * timestamps.
   */
  async setDeviceOrdinal(ordinal: number): Promise<void> {
    // The number applies in memory at once, so sessions and timestamps created during the flush
    // already use it. The stored copy is for the next `open`.
    this.deviceOrdinal = ordinal
    this.hlc.setDeviceOrdinal(ordinal)
    this.storage.set(KEYS.device, String(ordinal))
    await flushToDisk(this.storage)
  }

  api(owner: Owner = {}): StoreRepositories {
    // An extension gets the complete set of repositories and may return its own in their place.
    // Without an extension, the local set is used as it is.
    const api = fillMissingRepositories({
      files: createFilesRepository(this, owner),
      workspace: createWorkspaceRepository(this.ws, this, (task) => this.changeRecords(task)),
      blobs: this.blobs,
      libraries: createLocalOnlyRouter(this.libraries),
      ...serviceCalls(this.services),
    })
    return this.extension?.serve(api) ?? api
  }

  /** Runs a change to the workspace's records after all earlier ones. Resolves when it is saved. */
  changeRecords<T>(task: () => Promise<T>): Promise<T> {
    // The flush is part of the queued task, so a later change starts only after this one is on
    // disk. If the flush fails, the caller gets the error although the task has already run.
    return this.ws.queue.run(async () => {
      const result = await task()
      await flushToDisk(this.storage)
      return result
    })
  }

  async addFile(input: NewPageFile): Promise<FileMeta> {
    // The document is decoded once to find its highest session number, its images and the version
    // of its derived data.
    const table = NodeTable.fromMessage(decodeMessage(input.snapshot))
    const { fileKey = newFileKey() } = input
    // Checked before the first write, so a wrong folder leaves nothing in the storage.
    if (input.folderId !== null) this.ws.tree.requireUntrashedFolder(input.folderId)
    if (input.thumbnail) writeRecord(this.storage, KEYS.thumbnail(fileKey), input.thumbnail)
    // The document is saved before the file's record. If the page closes in between, no file is
    // listed that can't be opened. Unless the counter is exact, it is raised above the session
    // numbers in the document, because layer ids contain them: with `nextLocal` 3 and a highest
    // number of 7, sessions start at 8, but with `exactCounter` at 3.
    await this.files.saveNewFile(fileKey, input.snapshot, {
      snapshotSeq: 0,
      ...(table.derivedDataVersion ? { derivedDataVersion: table.derivedDataVersion } : {}),
      nextLocal: input.exactCounter
        ? (input.nextLocal ?? 1)
        : Math.max(input.nextLocal ?? 1, 1 + highestSessionNumber(table, this.deviceOrdinal)),
      lastBatchSeq: {},
      versions: [],
      ui: null,
      blobRefs: [...table.imageHashes()].sort(),
    })
    const editorType = cleanEditorType(input.editorType)
    const meta = newFileRecord(fileKey, input.name, input.folderId, this.ws.clock.now(), editorType)
    if (input.thumbnail) {
      // The zeros only remain if the caller gave no size.
      meta.thumbnail = { version: 1, width: 0, height: 0, ...input.thumbSize }
    }
    for (const field of [
      'importedFrom',
      'space',
      'invitedTo',
      'branch',
      'cloud',
      'enabledLibraries',
    ] as const) {
      // Fields without a value are left out of the record altogether.
      if (input[field]) Object.assign(meta, { [field]: input[field] })
    }
    const isNew = !input.isReceived && !input.space && !input.branch && !input.cloud
    // The draft's fields are added before the record is saved, so the file is never stored first
    // without them.
    if (isNew) Object.assign(meta, this.newFiles?.createDraftFields(fileKey, input.source))
    const added = await this.changeRecords(() => this.ws.addFile(meta))
    // Announced only once the record is saved, and not awaited: the file exists in this browser
    // even if the account can't be reached.
    if (isNew)
      this.newFiles
        ?.created(fileKey)
        .catch((error) => this.log('warn', `${fileKey}: nobody else heard of it`, error))
    return added
  }

  async createFile(input: {
    name?: string
    folderId?: string | null
    editorType?: EditorType
  }): Promise<FileMeta> {
    return this.addFile({
      name: checkNewFileName(input?.name),
      folderId: input?.folderId ?? null,
      snapshot: encodeMessage(newDocumentMessage({ thumbnail: true })),
      editorType: input?.editorType,
    })
  }

  /**
   * Compacting first brings the changes that are still in the journal into the copied snapshot.
   * The copy takes over the session counter, so new layers don't reuse numbers that the original
   * has given out.
   */
  async duplicateFile(
    fileKey: string,
    options: { name?: string; editorType?: EditorType } = {},
  ): Promise<FileMeta> {
    const { message, record } = await this.documents.compactToSnapshot(fileKey)
    const source = this.ws.getMeta(fileKey)
    // Gives false if there is no name and '' if it is blank, and both lead to the default. '  Plan
    // ' becomes 'Plan', while '   ' on a file called 'Home' gives 'Home (Copy)'.
    const name = typeof options.name === 'string' && options.name.trim().slice(0, LONGEST_COPY_NAME)
    return this.addFile({
      name: name || `${source.name} (Copy)`,
      folderId: this.ws.isFolderTrashed(source.folderId) ? null : source.folderId,
      snapshot: removeOwnAssetKeys(message),
      nextLocal: record.nextLocal,
      thumbnail: this.thumbnail(fileKey),
      thumbSize: source.thumbnail ?? undefined,
      editorType: options.editorType ?? source.editorType,
      source: fileKey,
    })
  }

  /**
   * The counter comes from the file as it is now, not from the time of the version. The copy goes
   * to no folder and gets no thumbnail, since the stored one shows the current document.
   */
  async duplicateVersion(fileKey: string, id: string): Promise<FileMeta> {
    const { record: version, message } = await this.documents.readVersion(fileKey, id)
    const nextLocal = await this.files.run(fileKey, (_, { record }) => record.nextLocal)
    const source = this.ws.getMeta(fileKey)
    return this.addFile({
      name: `${source.name} (${version.title ?? versionDateLabel(version.createdAt)})`,
      folderId: null,
      snapshot: removeOwnAssetKeys(message),
      nextLocal,
      editorType: source.editorType,
      source: fileKey,
    })
  }

  async saveThumbnail(
    fileKey: string,
    png: Uint8Array,
    size: { width?: number; height?: number } = {},
  ): Promise<void> {
    // Checks the image first, so that a thumbnail that is refused doesn't replace the stored one.
    const own = requireThumbnailSize(png)
    this.ws.getMeta(fileKey)
    writeRecord(this.storage, KEYS.thumbnail(fileKey), {
      bytes: png,
      mime: 'image/png',
    } satisfies StoredImage)
    await this.changeRecords(() => this.ws.updateThumbnailRecord(fileKey, own, size))
    // Emitted after the record is saved, so listeners that now call `thumbnail` get the new image.
    this.thumbnails.emit(fileKey)
  }

  thumbnail(fileKey: string): StoredImage | null {
    return parseRecord<StoredImage>(this.storage.get(KEYS.thumbnail(fileKey)))
  }

  async fileDetails(fileKey: string) {
    // A copy, so changes to the record during the awaits below don't get into the result.
    const meta = structuredClone(this.ws.getMeta(fileKey))
    const previews = { count: 0, at: [], bytes: 0 }
    // The workspace can list a file whose document only the cloud has. Its sizes are reported as
    // 0.
    if (!this.files.has(fileKey)) {
      const disk = { document: 0, versions: 0, thumbnail: 0, frames: [] }
      return fileDetailsOf({ meta, documentHere: false, disk, versions: [], blobs: [], previews })
    }
    return this.files.run(fileKey, async (_, { record, frames }) => {
      const snapshot = await this.files.readSnapshot(fileKey, record)
      // An image used by both the document and its versions is counted once.
      const refs = new Set([...record.blobRefs, ...record.versions.flatMap((version) => version.blobRefs)])
      return fileDetailsOf({
        meta,
        documentHere: true,
        disk: {
          document: frames.reduce((sum, frame) => sum + frame.message.length, snapshot.length),
          versions: record.versions.reduce((sum, version) => sum + version.sizeBytes, 0),
          thumbnail: this.thumbnail(fileKey)?.bytes.length ?? 0,
          frames,
        },
        versions: record.versions,
        blobs: await Promise.all([...refs].map((id) => this.blobs.stat(id))),
        previews,
      })
    })
  }

  async importFigBytes(
    bytes: Uint8Array,
    name: string,
    folderId: string | null,
    space?: FileMeta['space'],
  ): Promise<FileMeta> {
    if (!(bytes instanceof Uint8Array)) throw invalidInputError("importFigBytes needs the file's bytes")
    // `addFile` checks this too, but only after the conversion and after the images are stored.
    if (folderId !== null) this.ws.tree.requireUntrashedFolder(folderId)
    const options = {
      name: typeof name === 'string' ? name : '',
      sessionID: composeSessionId(this.deviceOrdinal, 1),
    }
    const prepared = await this.interchange.prepareImport(bytes, options)
    // Images are stored before the file, so the document never refers to images that are still to
    // come.
    for (const image of prepared.images.values()) await this.blobs.put(image)
    // A thumbnail whose size can't be read is dropped, and the file is imported without one.
    const thumbSize = prepared.thumbnail && readPngSize(prepared.thumbnail)
    const meta = await this.addFile({
      name: prepared.name,
      folderId,
      snapshot: prepared.message,
      nextLocal: 2,
      thumbnail: thumbSize && { bytes: prepared.thumbnail!, mime: 'image/png' },
      thumbSize: thumbSize ?? undefined,
      importedFrom: { kind: 'fig', name: prepared.name },
      space,
    })
    // Needs the file to exist already, and keeps the imported state as its first version.
    await this.documents.addVersion(meta.fileKey, { kind: 'import' })
    return meta
  }

  /**
   * Documents that `givePlainDocument` received from the page, for use by `exportFigBytes`.
   */
  readonly convertedDocuments = new ConvertedDocuments()

  async exportFigBytes(fileKey: string): Promise<Uint8Array> {
    // Runs even if a converted document is used instead of the message, because the list of images
    // comes from this record. A thumbnail that isn't a PNG is left out.
    const { message, record } = await this.documents.compactToSnapshot(fileKey)
    const thumbnail = this.thumbnail(fileKey)
    const copy = await this.interchange.writeLocalCopy({
      message: this.convertedDocuments.convertedDocumentOf(fileKey)?.document ?? message,
      meta: this.ws.getMeta(fileKey),
      thumbnail: thumbnail?.mime === 'image/png' ? thumbnail.bytes : null,
      blobRefs: record.blobRefs,
      blob: await prepareImageReader(this.blobs, record.blobRefs),
      now: this.ws.clock.now(),
    })
    return copy.bytes
  }

  async emptyTrash(): Promise<void> {
    await this.deleteItems(collectItemsInTrash(this.ws))
  }

  /**
   * Deletes files before folders. For each file, the library and the document go first and the
   * record in the workspace last, so the file stays listed until its data is gone.
   */
  async deleteItems({ files, folders }: { files: string[]; folders: string[] }): Promise<void> {
    for (const fileKey of files) {
      await this.libraries.deleteLibrary(fileKey)
      await this.files.remove(fileKey)
      const beside = TEXTS_BESIDE_DOCUMENTS.map((name) => KEYS.beside(fileKey, name))
      // The number of chats isn't known, so their keys are looked up by prefix, for intact and
      // damaged chats alike.
      const chats = [KEYS.chats, KEYS.damagedChats].flatMap((of) => this.storage.keys(of(fileKey)))
      for (const key of [
        ...beside,
        ...chats,
        KEYS.thumbnail(fileKey),
        KEYS.kept(fileKey),
        KEYS.meta(fileKey),
      ]) {
        this.storage.remove(key)
      }
      await this.ws.queue.run(() => this.ws.removeFileRecord(fileKey))
    }
    // Reversing the order deletes inner folders before those that contain them: for A with B
    // inside, the sorted list is A, B, and B is deleted first.
    for (const id of this.ws.tree.sortOutermostFirst(folders).reverse())
      await this.ws.queue.run(() => this.ws.tree.deleteFolder(id))
    // One flush covers all the deletions. They may not be on disk before this resolves.
    await flushToDisk(this.storage)
  }

  /** Ends the store, but leaves the storage open. */
  dispose(): void {
    // Stops listening first, so that no write by another page reaches files that have ended.
    this.#unwatch()
    this.files.dispose()
  }
}

/**
 * Returns a list with the file's record if the file can be opened, and otherwise an empty list. The document must be in
 * this browser, or the cloud must have it.
 */
function toOpenableRecords(storage: KeyValueStorage, meta: FileMeta): FileMeta[] {
  if (!isFileKey(meta.fileKey)) return []
  if (storage.get(KEYS.file(meta.fileKey)) !== null) return [meta]
  // Marks the file as present only in the cloud. The mark is set on a copy, and the stored record
  // stays as it is.
  return meta.cloud?.key ? [{ ...meta, cloud: { ...meta.cloud, remote: true } }] : []
}

/**
 * The writers are async, so a full storage reaches the workspace model as a rejected promise and
 * not as an exception during the call.
 */
function createRecordWriter(storage: KeyValueStorage) {
  const write = (key: string) => async (value: unknown) => writeRecord(storage, key, value)
  return {
    workspace: write(KEYS.workspace),
    prefs: write(KEYS.prefs),
    folder: async (folder: FolderRecord) => writeRecord(storage, KEYS.folder(folder.id), folder),
    removeFolder: async (id: string) => storage.remove(KEYS.folder(id)),
    file: async (meta: FileMeta) => writeRecord(storage, KEYS.meta(meta.fileKey), meta),
  }
}

/**
 * Returns the document for a copy of a file. Its components and styles count as new, because two files must not publish
 * the same ones.
 */
function removeOwnAssetKeys(message: Uint8Array): Uint8Array {
  const decoded = decodeMessage(message)
  const copy = withoutLocalPublishingData(decoded)
  // If there was nothing to remove, the same object comes back, and the original bytes are reused
  // without encoding them again.
  return copy === decoded ? message : encodeMessage(copy)
}
