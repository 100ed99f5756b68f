import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { messageImageHashes } from '../../shared/document/index.ts'
import { t } from '../../shared/i18n/index.ts'
import {
  isStoreError,
  type OpenedFile,
  StoreError,
  type VersionInput,
  type VersionRecord,
} from '../../shared/store/index.ts'
import {
  atomicWrite,
  createDurableFolder,
  fallbackIfMissing,
  linkOrCopy,
  readJsonWithBackup,
  writeJsonWithBackup,
} from '../disk/atomic-files.ts'
import { sha1Of } from '../disk/schemas.ts'
import { decodeInCurrentSchema, encodeInCurrentSchema, readSnapshotFile } from '../disk/snapshot-file.ts'
import {
  checkVersionInput,
  createVersionRecord,
  missingVersionError,
  type NewVersion,
  type StoredVersion,
  selectVersionsToKeep,
  versionAsOpenedFile,
  withPatchedTexts,
} from '../versions.ts'
import { MEDIA_LIST_VERSION } from './file-state.ts'
import type { FileStore } from './file-store.ts'
import type { FileInMemory } from './loaded-file.ts'
import type { ReplacedDocument } from './restored-backup.ts'

const INDEX = 'index.json'

/**
 * Stores the saved versions of files. Each version is a hard link to a snapshot file. This is safe because snapshots
 * never change, and it needs no extra space.
 */
export class VersionStore {
  constructor(
    private readonly store: FileStore,
    private readonly compact: (actor: FileInMemory) => Promise<void>,
  ) {
    store.saveReplacedDocument = (actor, outdone) => this.#saveReplacedDocument(actor, outdone)
  }

  #path(actor: FileInMemory, id: string): string {
    return join(actor.dir, 'versions', `${id}.kiwi`)
  }

  async #index(actor: FileInMemory): Promise<StoredVersion[]> {
    const path = join(actor.dir, 'versions', INDEX)
    return (
      (await readJsonWithBackup<StoredVersion[]>(path, Array.isArray))?.value ??
      this.#findUnlistedVersions(actor)
    )
  }

  /**
   * Finds versions that aren't in the index, for example because the index was lost. Their titles are lost too. They
   * count as saved by the user, so they aren't deleted automatically.
   */
  async #findUnlistedVersions(
    actor: FileInMemory,
    index: readonly StoredVersion[] = [],
    seq = 0,
  ): Promise<StoredVersion[]> {
    const names = await readdir(join(actor.dir, 'versions')).catch(() => [] as string[])
    const listed = new Set(index.map(({ id }) => `${id}.kiwi`))
    const records: StoredVersion[] = []
    for (const name of names.filter((each) => each.endsWith('.kiwi') && !listed.has(each))) {
      const path = join(actor.dir, 'versions', name)
      const content = await readSnapshotFile(path).catch(() => null)
      if (!content) continue
      const { mtimeMs, size: sizeBytes } = await stat(path)
      const { derivedDataVersion, ...message } = decodeInCurrentSchema(content)
      const made = { now: Math.floor(mtimeMs), seq, sizeBytes, derivedDataVersion }
      const record = createVersionRecord(
        { kind: 'named' },
        { ...made, blobRefs: [...messageImageHashes(message)] },
      )
      records.push({ ...record, id: name.replace(/\.kiwi$/, ''), countedMedia: MEDIA_LIST_VERSION })
    }
    return records.sort((a, b) => b.createdAt - a.createdAt)
  }

  async #write(actor: FileInMemory, records: StoredVersion[]): Promise<void> {
    await writeJsonWithBackup(this.store.parts.dirs.tmp, join(actor.dir, 'versions', INDEX), records)
  }

  /** Runs a task in the file's queue, without loading the file. */
  #runInQueue<T>(
    fileKey: string,
    task: (actor: FileInMemory, index: StoredVersion[]) => Promise<T>,
  ): Promise<T> {
    this.store.parts.workspace.getMeta(fileKey)
    const actor = this.store.getOrCreateFile(fileKey)
    return actor.queue.run(async () => task(actor, await this.#index(actor)))
  }

  list(fileKey: string): Promise<VersionRecord[]> {
    return this.#runInQueue(fileKey, async (_, index) => index.map(publicRecord))
  }

  async get(fileKey: string, id: string): Promise<{ record: VersionRecord; path: string; sha1?: string }> {
    return this.#runInQueue(fileKey, async (actor, index) => {
      const found = index.find((record) => record.id === id)
      if (!found) throw missingVersionError(id)
      return { record: publicRecord(found), path: this.#path(actor, id), sha1: found.sha1 }
    })
  }

  async add(fileKey: string, input: NewVersion): Promise<VersionRecord> {
    const actor = this.store.getOrCreateFile(this.store.parts.workspace.getMeta(fileKey).fileKey)
    await this.compact(actor)
    return this.store.run(actor, async (head) => {
      const { snapshot, snapshotSeq, sha1, derivedDataVersion } = head.state.head
      const { clock, editor } = this.store.parts
      const source = join(actor.dir, snapshot)
      const user = editor?.()
      const record = createVersionRecord(user && !input.editors ? { ...input, editors: [user] } : input, {
        now: clock.now(),
        seq: snapshotSeq,
        sizeBytes: (await stat(source)).size,
        blobRefs: [...head.refs].sort(),
        derivedDataVersion,
      })
      // Read the index before creating the file. Otherwise the new version could be mistaken for an older version that
      // is missing in a damaged index.
      const index = await this.#index(actor)
      await createDurableFolder(join(actor.dir, 'versions'))
      await linkOrCopy(source, this.#path(actor, record.id))
      const stored: StoredVersion = {
        ...record,
        countedMedia: MEDIA_LIST_VERSION,
        ...(sha1 && { sha1 }),
        ...(input.isKept && { isKept: true }),
      }
      await this.#saveThinned(actor, [stored, ...index], true)
      return record
    })
  }

  /**
   * Saves a document that is replaced by one from a backup as a version. Also adds the versions since the backup to the
   * index, which comes from the backup and doesn't list them. Must run in the file's queue.
   */
  async #saveReplacedDocument(
    actor: FileInMemory,
    { bytes, table, seq, at }: ReplacedDocument,
  ): Promise<void> {
    const index = await this.#index(actor)
    const sha1 = sha1Of(bytes)
    // An earlier start may have been interrupted after it had saved this version. Don't save it twice.
    if (index.some((version) => version.sha1 === sha1)) return
    const since = await this.#findUnlistedVersions(actor, index, seq)
    const record = createVersionRecord(
      { kind: 'named', title: t('Before a backup was restored') },
      {
        now: Math.floor(at),
        seq,
        sizeBytes: bytes.length,
        blobRefs: [...table.imageHashes()].sort(),
        derivedDataVersion: table.derivedDataVersion,
      },
    )
    await createDurableFolder(join(actor.dir, 'versions'))
    await atomicWrite(this.store.parts.dirs.tmp, this.#path(actor, record.id), bytes)
    await this.#saveThinned(
      actor,
      [{ ...record, sha1, countedMedia: MEDIA_LIST_VERSION }, ...since, ...index],
      true,
    )
  }

  async create(fileKey: string, input: VersionInput): Promise<VersionRecord> {
    const versions = await this.list(fileKey)
    const clean = checkVersionInput(input, (id) => versions.some((version) => version.id === id))
    return this.add(fileKey, clean)
  }

  update(
    fileKey: string,
    id: string,
    patch: { title?: string | null; description?: string | null },
  ): Promise<VersionRecord> {
    return this.#runInQueue(fileKey, async (actor, index) => {
      const at = index.findIndex((record) => record.id === id)
      if (at < 0) throw missingVersionError(id)
      const changed: StoredVersion = { ...index[at], ...withPatchedTexts(index[at]!, patch) }
      await this.#write(actor, index.with(at, changed))
      return publicRecord(changed)
    })
  }

  async deleteVersion(fileKey: string, id: string): Promise<void> {
    await this.#runInQueue(fileKey, async (actor, index) => {
      const left = index.filter((record) => record.id !== id)
      await this.#write(actor, left)
      await rm(this.#path(actor, id), { force: true })
    })
  }

  /** Deletes some of the older automatic versions of each file. */
  async thinAutomaticVersions(fileKeys: string[]): Promise<void> {
    for (const fileKey of fileKeys) {
      if (!this.store.parts.workspace.files.has(fileKey)) continue
      await this.#runInQueue(fileKey, (actor, index) => this.#saveThinned(actor, index, false))
    }
  }

  /** Saves the index without the automatic versions that are no longer needed, and deletes their files. */
  async #saveThinned(actor: FileInMemory, index: StoredVersion[], changed: boolean): Promise<void> {
    const { keep, drop } = selectVersionsToKeep(index, this.store.parts.clock.now())
    if (changed || drop.length > 0) await this.#write(actor, keep)
    for (const { id } of drop) await rm(this.#path(actor, id), { force: true })
  }

  async open(fileKey: string, id: string): Promise<OpenedFile> {
    const { record, path, sha1 } = await this.get(fileKey, id)
    const message = encodeInCurrentSchema(await readSnapshotFile(path, sha1))
    return versionAsOpenedFile(this.store.parts.workspace.getMeta(fileKey), record, message)
  }

  /** Returns the newest version that isn't damaged, or null. Used if the document itself can't be read. */
  async findNewestReadable(fileKey: string) {
    for (const { id } of await this.list(fileKey)) {
      const { record, path, sha1 } = await this.get(fileKey, id)
      const content = await readSnapshotFile(path, sha1).catch(() => null)
      if (content) return { ...record, path, sha1 }
    }
    return null
  }

  async openNewestReadable(fileKey: string): Promise<OpenedFile> {
    const version = await this.findNewestReadable(fileKey)
    if (!version) throw new StoreError('corrupt', t("This file couldn't be read"))
    const recovery = { truncatedBytes: 0, droppedFrames: 0, fellBackTo: 'version' } as const
    return { ...(await this.open(fileKey, version.id)), recovery }
  }

  /**
   * Returns the index. Older versions don't list the sounds that they use, so their lists of media are completed first.
   */
  async #indexWithAllMedia(actor: FileInMemory): Promise<StoredVersion[]> {
    const isCounted = ({ countedMedia }: StoredVersion) => countedMedia === MEDIA_LIST_VERSION
    const index = await this.#index(actor)
    if (index.every(isCounted)) return index
    return actor.queue.run(async () => {
      const records: StoredVersion[] = []
      for (const record of await this.#index(actor)) {
        if (isCounted(record)) {
          records.push(record)
          continue
        }
        const media = await readSnapshotFile(this.#path(actor, record.id))
          .then((content) => [...messageImageHashes(decodeInCurrentSchema(content))])
          .catch((error) => {
            // A damaged version can't be opened, so it needs no more media than it has listed.
            if (isStoreError(error)) return []
            throw error
          })
        const blobRefs = [...new Set([...record.blobRefs, ...media])].sort()
        records.push({ ...record, blobRefs, countedMedia: MEDIA_LIST_VERSION })
      }
      await this.#write(actor, records)
      return records
    })
  }

  /**
   * Returns the ids of all media that versions use. Throws if a version can't be read, because its images may still be
   * needed.
   */
  async blobRefs(fileKey: string): Promise<string[]> {
    const actor = this.store.getOrCreateFile(fileKey)
    const names = await readdir(join(actor.dir, 'versions')).catch(fallbackIfMissing<string[]>([]))
    const index = await this.#indexWithAllMedia(actor)
    const refs = index.flatMap((record) => record.blobRefs)
    for (const name of names) {
      const id = name.replace(/\.kiwi$/, '')
      // Skip versions that the index lists. Any others aren't in the index yet, or the index has lost them.
      if (id === name || index.some((record) => record.id === id)) continue
      const message = decodeInCurrentSchema(await readSnapshotFile(this.#path(actor, id)))
      refs.push(...messageImageHashes(message))
    }
    return refs
  }
}

/** Removes the fields that only the store uses. */
function publicRecord({ sha1: _, isKept: _1, countedMedia: _2, ...record }: StoredVersion): VersionRecord {
  return structuredClone(record)
}
