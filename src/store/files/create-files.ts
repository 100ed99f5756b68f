import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { messageImageHashes } from '../../shared/document/index.ts'
import { encodeMessage, type Message } from '../../shared/schema/index.ts'
import { atomicWrite, createDurableFolder, linkOrCopy, writeJsonWithIdentity } from '../disk/atomic-files.ts'
import { sha1Of } from '../disk/schemas.ts'
import { encodeSnapshot } from '../disk/snapshot-file.ts'
import { UNFINISHED_MARK } from '../workspace/load-from-disk.ts'
import { createFileState, createSnapshotRecord, snapshotName } from './file-state.ts'
import type { FileStoreParts } from './file-store.ts'

interface Numbering {
  /** The number of the file's first edit session. */
  nextLocal?: number
  /** For a branch: the first number after the session numbers that are reserved for it. */
  blockEnd?: number
}

/**
 * Creates the folders of new files, each with a first snapshot. The caller adds the files' metadata to the workspace
 * afterwards.
 */
export class FileCreator {
  constructor(private readonly parts: FileStoreParts) {}

  get deviceOrdinal(): number {
    return this.parts.deviceOrdinal
  }

  async create(
    fileKey: string,
    document: Message,
    options: Numbering & { blobRefs?: string[] } = {},
  ): Promise<void> {
    const { dirs } = this.parts
    const dir = await this.#folder(fileKey)
    const snapshot = encodeSnapshot(encodeMessage(document))
    await atomicWrite(dirs.tmp, join(dir, snapshotName(0)), snapshot)
    const blobRefs = options.blobRefs ?? [...messageImageHashes(document)]
    await this.#writeState(dir, sha1Of(snapshot), blobRefs, document.derivedDataVersion ?? 0, options)
  }

  /** Creates a file from an existing snapshot. Snapshots never change, so both files can share it on disk. */
  async createFromSnapshot(
    fileKey: string,
    snapshotPath: string,
    options: Numbering & { blobRefs: string[]; derivedDataVersion?: number },
  ): Promise<void> {
    const dir = await this.#folder(fileKey)
    const path = join(dir, snapshotName(0))
    await linkOrCopy(snapshotPath, path)
    const sha1 = sha1Of(await readFile(path))
    await this.#writeState(dir, sha1, options.blobRefs, options.derivedDataVersion ?? 0, options)
  }

  async #folder(fileKey: string): Promise<string> {
    const dir = join(this.parts.dirs.files, fileKey)
    const isNew = !this.parts.workspace.files.has(fileKey)
    await createDurableFolder(dir)
    if (isNew) await writeFile(join(dir, UNFINISHED_MARK), '')
    await createDurableFolder(join(dir, 'versions'))
    return dir
  }

  async #writeState(
    dir: string,
    sha1: string,
    blobRefs: string[],
    derivedDataVersion: number,
    { nextLocal, blockEnd }: Numbering,
  ) {
    const state = createFileState(createSnapshotRecord(0, sha1, [], derivedDataVersion), [...blobRefs].sort())
    if (nextLocal !== undefined) state.sessions.nextLocal = nextLocal
    if (blockEnd !== undefined) state.sessions.blockEnd = blockEnd
    await writeJsonWithIdentity(this.parts.dirs.tmp, join(dir, 'store.json'), state)
  }
}
