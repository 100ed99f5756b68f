import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { Emitter } from '../shared/store/emitter.ts'
import {
  isFileKey,
  type ServiceEvent,
  type StoreInfo,
  type StoreRepositories,
} from '../shared/store/index.ts'
import { createAiFileStorage } from './ai/files.ts'
import { createAiService } from './ai/service.ts'
import { LocalBlobs } from './blobs.ts'
import { blobIdsInBranchBases, createBranchDiskHost } from './branches/disk.ts'
import { createBranchRepository } from './branches/repository.ts'
import { BranchService } from './branches/service.ts'
import { createBrandFileStorage } from './brands/files.ts'
import { BrandsService } from './brands/service.ts'
import { findWaitingChatImageIds } from './chats/disk.ts'
import { type Clock, HlcClock, systemClock } from './clock.ts'
import { createDurableFolder, readJsonOrNull } from './disk/atomic-files.ts'
import { readOrAssignDeviceNumber, writeDeviceFile } from './disk/device-number.ts'
import { SchemaRegistry } from './disk/schemas.ts'
import { createDiskServiceStorage } from './disk/service-place.ts'
import { decodeInCurrentSchema, readSnapshotFile } from './disk/snapshot-file.ts'
import { readOrSaveLocation } from './disk/workspace-location.ts'
import { lockWorkspace, type WorkspaceLock } from './disk/workspace-lock.ts'
import { FileOperationsOnDisk } from './file-operations.ts'
import { type Compactor, inlineCompactor } from './files/compactor.ts'
import { Documents } from './files/documents.ts'
import { type FileState, snapshotSeqOf } from './files/file-state.ts'
import type { Timers } from './files/file-store.ts'
import { ServiceHosts } from './hosts/disk.ts'
import { type Interchange, interchange as ownInterchange } from './interchange.ts'
import { LibraryFiles } from './libraries/library-files.ts'
import { LocalLibraries } from './libraries/local-libraries.ts'
import { createLocalOnlyRouter } from './libraries/router.ts'
import { consoleLog, type Log } from './log.ts'
import { createDiskIndexFiles } from './search/index-storage.ts'
import { isSearchable, SearchService } from './search/service.ts'
import type { ChangesAfter, Owner, ServedStore } from './server.ts'
import { closeServices, openServices, type Services, serviceCalls } from './services.ts'
import { fillMissingRepositories } from './unavailable.ts'
import { loadWorkspace, type WorkspaceDirs, workspaceDirs } from './workspace/load-from-disk.ts'
import type { WorkspaceModel } from './workspace/model.ts'
import { createWorkspaceRepository } from './workspace/repository.ts'
import { invalidInputError } from './workspace/rules.ts'

export interface LocalStoreOptions {
  workspaceDir: string
  /** Folder with the file that stores this installation's device number. Without it, the number is 1. */
  userDataDir?: string
  deviceOrdinal?: number
  teamName?: string
  generation?: number
  /** `.fig` files to import when the workspace is empty. */
  seedFigs?: string[]
  compactor?: Compactor
  interchange?: Interchange
  clock?: Clock
  log?: Log
  timers?: Timers
  /**
   * Delay after the start until unused blobs are deleted for the first time, in ms. With null, this first cleanup is
   * left out.
   */
  gcDelayMs?: number | null
}

/** Timers that don't keep the process alive. */
const backgroundTimers: Timers = {
  setTimeout: (run, ms) => setTimeout(run, ms).unref(),
  clearTimeout: (timer) => clearTimeout(timer as NodeJS.Timeout | undefined),
}

const FIRST_SWEEP_MS = 10 * 60_000

interface Parts {
  dirs: WorkspaceDirs
  lock: WorkspaceLock
  ws: WorkspaceModel
  hlc: HlcClock
  documents: Documents
  libraries: LocalLibraries
  libraryStorage: LibraryFiles
  blobs: LocalBlobs
  compactor: Compactor
  log: Log
  clock: Clock
  timers: Timers
  interchange: Interchange
  options: LocalStoreOptions
}

/** Adds features to a store, such as those of the cloud service. */
export interface StoreExtension {
  /**
   * Returns the interface for a connection. The extension replaces those calls of `api` that it handles or observes.
   */
  serve(api: StoreRepositories, owner?: Owner): StoreRepositories
  /** Called when a connection has closed. */
  left(owner: Owner): void
  /** Called after `left`, once the files that no other connection uses are closed. */
  filesClosed(): void
  /** Ends the extension. Called before the documents are closed. */
  close(): Promise<void>
}

/** The store of a workspace folder. It creates all services and combines them into the interface that pages call. */
export class LocalStore implements ServedStore {
  /** Events of all services, each with its topic. The server passes them on to pages. */
  readonly serviceEvents = new Emitter<ServiceEvent>()
  readonly ws: WorkspaceModel
  readonly documents: Documents
  readonly blobs: LocalBlobs
  readonly services: Services
  readonly branches: BranchService
  /**
   * Usage, credits and skills of AI agents. The store in a browser doesn't have this, because agents only run in the
   * desktop application.
   */
  readonly ai: ReturnType<typeof createAiService>
  readonly brands: BrandsService
  readonly search: SearchService
  readonly operations: FileOperationsOnDisk
  /** Access to the workspace for other services in this process, such as personal cloud drafts. */
  readonly hosts: ServiceHosts
  readonly log: Log
  /** Server and token of the signed-in account; null when signed out. */
  session: { server: string; token: string } | null = null
  /** Resolves once the main process has said whether a user is signed in. */
  readonly sessionKnown: Promise<void>
  extension: StoreExtension | null = null
  connections = () => 0
  #markSessionKnown = () => {}
  #parts: Parts
  #closed = false

  private constructor(parts: Parts) {
    this.#parts = parts
    this.ws = parts.ws
    this.documents = parts.documents
    this.blobs = parts.blobs
    this.log = parts.log
    parts.libraries.events.on((d) => this.serviceEvents.emit({ topic: 'library', d }))
    this.services = openServices(createDiskServiceStorage(parts.dirs, parts), (event) =>
      this.serviceEvents.emit(event),
    )
    const getMeta = (fileKey: string) => parts.ws.files.get(fileKey) ?? null
    const after = (ms: number, run: () => void) => {
      const timer = parts.timers.setTimeout(run, ms)
      return () => parts.timers.clearTimeout(timer)
    }
    this.ai = createAiService({
      files: createAiFileStorage(join(parts.dirs.root, 'ai'), parts.dirs.tmp),
      getMeta,
      spaceOf: (fileKey) => parts.ws.spaceOf(fileKey),
      log: parts.log,
      now: () => parts.clock.now(),
      after,
    })
    this.ai.events.on((d) => this.serviceEvents.emit({ topic: 'ai', d }))
    this.search = new SearchService({
      files: createDiskIndexFiles(join(parts.dirs.root, 'search'), parts.dirs.tmp),
      getMeta,
      allFiles: () => parts.ws.files.values(),
      isShown: (file) => isSearchable(parts.ws, file),
      log: parts.log,
      after,
    })
    parts.ws.events.on((event) => this.search.handleWorkspaceEvent(event))
    this.brands = new BrandsService({
      files: createBrandFileStorage(join(parts.dirs.root, 'brands'), parts.dirs.tmp),
      log: parts.log,
      now: () => parts.clock.now(),
    })
    this.brands.events.on((d) => this.serviceEvents.emit({ topic: 'brands', d }))
    this.operations = new FileOperationsOnDisk({
      ...parts,
      comments: this.services.comments,
      refuseWhenClosed: () => this.#refuseWhenClosed(),
    })
    this.hosts = new ServiceHosts({ ...parts, operations: this.operations })
    this.branches = new BranchService(createBranchDiskHost({ ...parts, operations: this.operations }))
    this.operations.otherBlobRefs.push(() => blobIdsInBranchBases(parts.dirs))
    this.operations.otherBlobRefs.push(() => findWaitingChatImageIds(parts.dirs.files))
    this.branches.onEvent((d) => this.serviceEvents.emit({ topic: 'branches', d }))
    parts.documents.store.reserveBranchSessions = (fileKey) => this.branches.reserveNextSessionBlock(fileKey)
    parts.documents.store.journaledChanges.on((change) => this.branches.handleFileChange(change))
    parts.ws.events.on((event) => this.branches.handleWorkspaceEvent(event))
    this.sessionKnown = new Promise((resolve) => {
      this.#markSessionKnown = resolve
    })
  }

  static async open(options: LocalStoreOptions): Promise<LocalStore> {
    const {
      clock = systemClock,
      log = consoleLog,
      timers = backgroundTimers,
      compactor = inlineCompactor,
    } = options
    const dirs = workspaceDirs(options.workspaceDir)
    await createDurableFolder(dirs.root)
    const lock = await lockWorkspace(dirs.root, clock.now(), log)
    try {
      await createDurableFolder(dirs.tmp)
      await deleteFolderContents(dirs.tmp)
      await createDurableFolder(dirs.trashPending)
      void deleteFolderContents(dirs.trashPending)
      const place = await readOrSaveLocation(dirs.root, dirs.tmp)
      const device =
        options.deviceOrdinal === undefined
          ? await readOrAssignDeviceNumber(options.userDataDir, place.id, clock.now())
          : { ordinal: options.deviceOrdinal, isGiven: true }
      const deviceOrdinal = device.ordinal
      const hlc = new HlcClock(deviceOrdinal, clock)
      const schemas = new SchemaRegistry(dirs.schemas, dirs.tmp)
      await schemas.saveCurrentSchema()
      const ws = await loadWorkspace({
        dirs,
        hlc,
        clock,
        log,
        teamName: options.teamName,
        rebuildMeta: (fileKey) => recoverNameAndDate(dirs, fileKey, clock),
      })
      const blobs = new LocalBlobs(dirs.blobs, dirs.tmp)
      const documents = new Documents({
        dirs,
        workspace: ws,
        schemas,
        hlc,
        clock,
        deviceOrdinal,
        place: { id: place.id, countFrom: device.isGiven ? 1 : place.countFrom },
        compactor,
        log,
        timers,
        editor: () => ws.account,
      })
      const libraryStorage = new LibraryFiles(dirs.libraries, dirs.tmp)
      const libraries = new LocalLibraries({
        libraryStorage,
        records: await libraryStorage.load(log),
        moved: await libraryStorage.loadReplacements(),
        workspace: ws,
        hlc,
        log,
        putBlob: (bytes, hint) => blobs.put(bytes, hint),
        addVersion: (fileKey, version) => documents.versions.add(fileKey, version),
      })
      const interchange = options.interchange ?? ownInterchange
      const parts = {
        dirs,
        lock,
        ws,
        hlc,
        documents,
        libraries,
        libraryStorage,
        blobs,
        compactor,
        log,
        clock,
        timers,
        interchange,
        options,
      }
      const store = new LocalStore(parts)
      store.#startBackgroundWork()
      if (options.seedFigs?.length && ws.files.size === 0) {
        for (const path of options.seedFigs) await store.operations.importLocalCopy(path, null)
      }
      return store
    } catch (error) {
      await lock.release()
      throw error
    }
  }

  #startBackgroundWork() {
    const { ws, documents, log, options } = this.#parts
    const keys = [...ws.files.keys()]
    void documents.versions
      .thinAutomaticVersions(keys)
      .catch((error) => log('error', 'version thinning failed', error))
    this.branches.finishInterruptedWork()
    const delay = options.gcDelayMs === undefined ? FIRST_SWEEP_MS : options.gcDelayMs
    if (delay !== null) this.operations.scheduleBlobCleanup(delay)
  }

  get libraries(): LocalLibraries {
    return this.#parts.libraries
  }

  /** Id of this copy of the workspace folder. Copies on other devices or from a backup have other ids. */
  get place(): string {
    return this.documents.store.parts.place.id
  }

  get workspaceEvents() {
    return this.ws.events
  }

  get fileChanges() {
    return this.documents.store.journaledChanges
  }

  changesAfter(fileKey: string, fromSeq: number): Promise<ChangesAfter> {
    return this.documents.store.changesAfter(fileKey, fromSeq)
  }

  async endSessionsOf(owner: Owner): Promise<void> {
    this.extension?.left(owner)
    await this.documents.store.endSessionsOf(owner)
    this.extension?.filesClosed()
  }

  api(owner: Owner): StoreRepositories {
    const run = <T>(task: () => Promise<T>) => {
      this.#refuseWhenClosed()
      return this.ws.queue.run(task)
    }
    const served = {
      files: this.operations.filesRepository(owner),
      workspace: createWorkspaceRepository(this.ws, this.operations, run),
      blobs: this.blobs,
      libraries: createLocalOnlyRouter(this.libraries),
      ...serviceCalls(this.services),
      ai: this.ai.repository,
      brands: this.brands.createRepository(),
      search: this.search.createRepository(),
      branches: createBranchRepository(this.branches),
      store: {
        info: async () => this.info(),
        flushAll: () => this.flushAll(),
        shutdown: () => this.shutdown(),
      },
    }
    const api = fillMissingRepositories(served)
    // Without the cloud, no other service handles `setSession`. The store still needs to know whether a user is signed
    // in.
    api.multiplayer.setSession = async (session) => this.setSession(session)
    return this.extension?.serve(api, owner) ?? api
  }

  info(): StoreInfo {
    const { options, dirs } = this.#parts
    return {
      wid: this.ws.workspace.wid,
      generation: options.generation ?? 1,
      workspaceDir: dirs.root,
      files: this.ws.files.size,
      openFiles: this.documents.store.listLoadedFiles(),
      connections: this.connections(),
    }
  }

  setSession(session: unknown): { signedIn: boolean } {
    const { server, token } = (session ?? {}) as { server?: unknown; token?: unknown }
    this.session = typeof server === 'string' && typeof token === 'string' ? { server, token } : null
    this.#markSessionKnown()
    return { signedIn: this.session !== null }
  }

  /**
   * Sets the device number that the cloud service assigned to this installation. It becomes part of new session ids and
   * timestamps.
   */
  async setDeviceOrdinal(ordinal: number): Promise<void> {
    if (!Number.isInteger(ordinal) || ordinal < 2 || ordinal > 1295) {
      throw invalidInputError(`device ordinal out of range: ${ordinal}`)
    }
    const { options, documents, hlc, clock } = this.#parts
    documents.store.setDeviceOrdinal(ordinal)
    hlc.setDeviceOrdinal(ordinal)
    await writeDeviceFile(options.userDataDir, {
      ordinal,
      createdAt: clock.now(),
      from: 'server',
      ...(this.place && { place: this.place }),
    })
  }

  async flushAll(): Promise<void> {
    const open = this.documents.store.listLoadedFiles()
    const flushed = await Promise.allSettled(open.map(({ fileKey }) => this.documents.store.flush(fileKey)))
    for (const result of flushed) if (result.status === 'rejected') throw result.reason
  }

  #refuseWhenClosed() {
    if (this.#closed) throw this.documents.refusal()
  }

  /**
   * Closes the store: the documents first, so that their changes are saved. The workspace's lock is released last, even
   * if something fails.
   */
  async shutdown(): Promise<void> {
    if (this.#closed) return
    this.#closed = true
    const { documents, compactor, lock } = this.#parts
    this.operations.close()
    closeServices(this.services)
    this.branches.close()
    await this.extension
      ?.close()
      .catch((error) => this.log('error', 'what was added to the store didn’t end', error))
    try {
      await documents.extras.shutdown()
      await this.search.close()
      await this.#parts.libraries.queue.idle()
      await this.ws.queue.idle()
    } finally {
      await compactor.close().catch(() => {})
      await lock.release()
    }
  }
}

async function deleteFolderContents(dir: string) {
  const names = await readdir(dir).catch(() => [] as string[])
  await Promise.all(
    names.map((name) => rm(join(dir, name), { recursive: true, force: true }).catch(() => {})),
  )
}

/**
 * Restores the name and creation time of a file whose record is lost, from its newest readable snapshot. Returns null
 * if there is none.
 */
async function recoverNameAndDate(
  dirs: WorkspaceDirs,
  fileKey: string,
  clock: Clock,
): Promise<{ name: string; createdAt: number } | null> {
  if (!isFileKey(fileKey)) return null
  const dir = join(dirs.files, fileKey)
  const state = await readJsonOrNull<FileState>(join(dir, 'store.json')).catch(() => null)
  const snapshots = (await readdir(dir).catch(() => [] as string[]))
    .filter((name) => snapshotSeqOf(name) !== null)
    .sort()
    .reverse()
  for (const name of [state?.head?.snapshot, ...snapshots]) {
    if (!name) continue
    try {
      const { nodeChanges = [] } = decodeInCurrentSchema(await readSnapshotFile(join(dir, name)))
      const document = nodeChanges.find((node) => node.type === 'DOCUMENT')
      const created = (await stat(dir)).birthtimeMs || clock.now()
      return {
        name: document?.name && document.name !== 'Document' ? document.name : 'Recovered file',
        createdAt: Math.min(created, clock.now()),
      }
    } catch {}
  }
  return null
}
