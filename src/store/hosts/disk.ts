import { join } from 'node:path'
import { newDocumentMessage } from '../../shared/document/index.ts'
import type { Message } from '../../shared/schema/index.ts'
import { type EditorType, type FileChange, type FileMeta, isStoreError } from '../../shared/store/index.ts'
import type { LocalBlobs } from '../blobs.ts'
import type { Clock } from '../clock.ts'
import { createDurableFolder, readJsonOrNull, writeJsonAtomic } from '../disk/atomic-files.ts'
import { encodeInCurrentSchema, readSnapshotFile } from '../disk/snapshot-file.ts'
import type { FileOperationsOnDisk } from '../file-operations.ts'
import type { Documents } from '../files/documents.ts'
import type { Timers } from '../files/file-store.ts'
import { withFakeLatency } from '../latency.ts'
import type { LocalLibraries } from '../libraries/local-libraries.ts'
import type { Log } from '../log.ts'
import { highestSessionNumber } from '../session-numbers.ts'
import type { WorkspaceDirs } from '../workspace/load-from-disk.ts'
import type { WorkspaceModel } from '../workspace/model.ts'
import { cleanEditorType, newFileKey, newFileRecord } from '../workspace/rules.ts'
import { createDraftsHost, type DraftsHost } from './drafts-host.ts'
import { parseReceivedDocument } from './received-document.ts'

interface HostParts {
  dirs: WorkspaceDirs
  ws: WorkspaceModel
  documents: Documents
  blobs: LocalBlobs
  libraries: LocalLibraries
  operations: FileOperationsOnDisk
  clock: Clock
  log: Log
  timers: Timers
}

/** The fields of a file's metadata that say where the file belongs in the cloud. */
type CloudMembership = Pick<FileMeta, 'space' | 'invitedTo' | 'branch' | 'cloud'>

/**
 * Delay before unused images are deleted after a document was removed, in ms. Another file may be about to use them.
 */
const CLEANUP_DELAY_MS = 60_000

/** Gives the services in the store process access to files. Most of it is for the client of the cloud service. */
export class ServiceHosts {
  /** Sends all requests to the cloud service. For tests, an environment variable can delay them. */
  readonly fetch: typeof fetch
  #blobSizes = new Map<string, number>()

  constructor(private readonly parts: HostParts) {
    this.fetch = withFakeLatency(fetch, process.env.QUORIX_FAKE_LATENCY_MS)
  }

  /** Returns the functions through which the service for personal cloud drafts uses the store. */
  createPersonalDraftsHost(): DraftsHost {
    const { dirs, ws, documents, libraries, operations, log, timers } = this.parts
    const { extras, snapshots, store } = documents
    const state = join(dirs.root, 'cloud.json')
    return createDraftsHost(ws, {
      log,
      setTimeout: timers.setTimeout,
      clearTimeout: timers.clearTimeout,
      prepareFolder: (fileKey) => createDurableFolder(join(dirs.files, fileKey)),
      deleteFile: (fileKey) => operations.deleteItems({ files: [fileKey], folders: [] }),
      async removeDocument(fileKey) {
        await extras.removeDocument(fileKey)
        operations.scheduleBlobCleanup(CLEANUP_DELAY_MS)
      },
      documentSize: (fileKey) => this.#documentSize(fileKey),
      isOpen: (fileKey) => store.getOrCreateFile(fileKey).sessions.size > 0,
      isLibrary: (fileKey) => libraries.isPublished(fileKey),
      hasLocalVersions: async (fileKey) => (await documents.versions.list(fileKey)).length > 0,
      async headSnapshot(fileKey) {
        const { path } = await snapshots.compactToSnapshot(fileKey)
        return encodeInCurrentSchema(await readSnapshotFile(path))
      },
      async lastChangeSeq(fileKey) {
        await store.flush(fileKey)
        return store.lastSeqOf(fileKey)
      },
      load: () => readJsonOrNull(state),
      save: (value) => writeJsonAtomic(dirs.tmp, state, value),
    })
  }

  /** Returns the size of a document and its images, in bytes. */
  async #documentSize(fileKey: string): Promise<number> {
    const { documents, blobs } = this.parts
    const refs = await documents.extras.blobRefs(fileKey)
    const unknown = refs.filter((id) => !this.#blobSizes.has(id))
    const stats = await blobs.stat(unknown)
    for (const [i, id] of unknown.entries()) if (stats[i]) this.#blobSizes.set(id, stats[i].size)
    const images = refs.reduce((sum, id) => sum + (this.#blobSizes.get(id) ?? 0), 0)
    return images + (await documents.extras.sizeOf(fileKey))
  }

  /** Saves the document of a cloud file on this device, and replaces an older copy of it. */
  async saveCloudDocument(fileKey: string, snapshot: Uint8Array, decodedMessage?: Message): Promise<void> {
    const { dirs, ws, documents, log } = this.parts
    ws.getMeta(fileKey)
    const { message, table } = parseReceivedDocument('cloud', snapshot, decodedMessage)
    const kept = await readJsonOrNull<{ nextLocal?: number }>(join(dirs.files, fileKey, 'sessions.json'))
    const highest = highestSessionNumber(table, documents.files.deviceOrdinal)
    const nextLocal = Math.max(highest + 1, Number(kept?.nextLocal) || 1)
    const { extras } = documents
    if (await extras.hasDocument(fileKey)) {
      try {
        return await extras.replaceDocument(fileKey, message, nextLocal)
      } catch (error) {
        if (!(isStoreError(error) && error.code === 'corrupt')) throw error
        log('warn', `${fileKey}: a damaged document makes way for the cloud's`, error)
        await extras.removeDocument(fileKey)
      }
    }
    await documents.files.create(fileKey, message, { nextLocal })
    extras.forgetSize(fileKey)
  }

  /** Creates an empty personal cloud draft. */
  async createDraft(input: {
    name: string
    editorType?: EditorType
    cloud: FileMeta['cloud']
  }): Promise<FileMeta> {
    const fileKey = newFileKey()
    await this.parts.documents.files.create(fileKey, newDocumentMessage({ thumbnail: true }))
    return this.#addToWorkspace(fileKey, input)
  }

  /**
   * Creates the local copy of a shared file. Its layers keep their ids, because changes from the service refer to them.
   */
  async createSharedFile(
    input: {
      name?: string
      editorType?: EditorType
      snapshot: Uint8Array
      message?: Message
      fileKey?: string
    } & CloudMembership,
  ): Promise<FileMeta> {
    const { documents } = this.parts
    const { message, table } = parseReceivedDocument('shared', input.snapshot, input.message)
    const fileKey = input.fileKey ?? newFileKey()
    const nextLocal = 1 + highestSessionNumber(table, documents.files.deviceOrdinal)
    await documents.files.create(fileKey, message, { nextLocal })
    return this.#addToWorkspace(fileKey, input)
  }

  #addToWorkspace(
    fileKey: string,
    {
      name,
      editorType,
      space,
      invitedTo,
      branch,
      cloud,
    }: { name?: string; editorType?: EditorType } & CloudMembership,
  ): Promise<FileMeta> {
    const { ws, clock } = this.parts
    const meta = newFileRecord(
      fileKey,
      name?.trim() || 'Untitled',
      null,
      clock.now(),
      cleanEditorType(editorType),
    )
    if (space) meta.space = space
    if (invitedTo) meta.invitedTo = invitedTo
    if (branch) meta.branch = branch
    if (cloud) meta.cloud = cloud
    return ws.queue.run(() => ws.addFile(meta))
  }

  /** Notifies a listener about all changes to a file after the number `fromSeq`, each once and in order. */
  subscribe(fileKey: string, fromSeq: number, listener: (change: FileChange) => void): () => void {
    const { documents, log } = this.parts
    let last = fromSeq
    let live = true
    const held: FileChange[] = []
    let caughtUp = false
    const deliver = (change: FileChange) => {
      if (!live || change.seq <= last) return
      last = change.seq
      listener(change)
    }
    const off = documents.store.journaledChanges.on((change) => {
      if (change.fileKey !== fileKey) return
      if (caughtUp) deliver(change)
      else held.push(change)
    })
    const catchUp = async () => {
      const backlog = await documents.store.storedChangesAfter(fileKey, fromSeq).catch((error) => {
        log('warn', `${fileKey}: backlog failed`, error)
        return []
      })
      for (const change of backlog) deliver(change)
      for (const change of held) deliver(change)
      caughtUp = true
    }
    void catchUp()
    return () => {
      live = false
      off()
    }
  }
}
