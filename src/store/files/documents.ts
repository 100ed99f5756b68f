import { readdir } from 'node:fs/promises'
import { newDocumentMessage } from '../../shared/document/index.ts'
import { decodeMessage, guidKey, type Message } from '../../shared/schema/index.ts'
import { type OpenedFile, type OpenOptions, StoreError } from '../../shared/store/index.ts'
import { decodeInCurrentSchema, readSnapshotFile } from '../disk/snapshot-file.ts'
import type { Owner } from '../server.ts'
import { FileCreator } from './create-files.ts'
import { FileFolders } from './file-folders.ts'
import { segmentSeqOf } from './file-state.ts'
import { FileStore, type FileStoreParts, shuttingDownError } from './file-store.ts'
import { JournalAppender } from './journal-appender.ts'
import { applyChangesAcrossGap } from './recover-changes.ts'
import { readIntactChanges } from './repair-journal.ts'
import { Snapshots } from './snapshots.ts'
import { VersionStore } from './version-store.ts'

/**
 * Creates and connects the parts that store the workspace's documents: journals, snapshots, versions, and data next to
 * the documents.
 */
export class Documents {
  readonly store: FileStore
  readonly journal: JournalAppender
  readonly snapshots: Snapshots
  readonly versions: VersionStore
  readonly extras: FileFolders
  readonly files: FileCreator

  constructor(parts: FileStoreParts) {
    this.store = new FileStore(parts)
    this.versions = new VersionStore(this.store, (actor) => this.snapshots.compact(actor))
    this.snapshots = new Snapshots(this.store, (fileKey, input) => this.versions.add(fileKey, input))
    this.journal = new JournalAppender(this.store)
    this.journal.onEdit = (actor, head) => this.snapshots.compactOrVersionIfDue(actor, head)
    this.extras = new FileFolders(this.store)
    this.files = new FileCreator(parts)
  }

  /**
   * Opens a file. If its document is damaged and only viewing was requested, opens the newest readable version instead.
   */
  async open(fileKey: string, options: OpenOptions, owner: Owner): Promise<OpenedFile> {
    try {
      return await this.store.open(fileKey, options, owner)
    } catch (error) {
      if (!(error instanceof StoreError) || error.code !== 'corrupt' || options.mode === 'edit') throw error
      return this.versions.openNewestReadable(fileKey)
    }
  }

  /**
   * Recovers the document of a file that can't be loaded, from its newest readable version and the intact changes after
   * it. Returns null if that contains no layers.
   */
  async recoverDocument(fileKey: string): Promise<Message | null> {
    const { dir } = this.store.getOrCreateFile(fileKey)
    const version = await this.versions.findNewestReadable(fileKey)
    const segments = (await readdir(dir)).filter((name) => segmentSeqOf(name) !== null).sort()
    const later = await readIntactChanges(
      { dir, schemas: this.store.parts.schemas },
      segments,
      version?.seq ?? 0,
    )
    if (!version && later.length === 0) return null
    const start = version
      ? decodeInCurrentSchema(await readSnapshotFile(version.path, version.sha1))
      : newDocumentMessage({ thumbnail: true })
    const changes = later.map(({ message }) => decodeMessage(message))
    const table = applyChangesAcrossGap(start, [], changes)
    const own = new Set((version ? [] : start.nodeChanges)?.map(({ guid }) => guidKey(guid!)))
    if ([...table.nodes.keys()].every((key) => own.has(key))) return null
    return table.toMessage({ keepDerived: true })
  }

  refusal = shuttingDownError
}
