// Simulates the store in memory, for tests of branches. Writes can fail at any step, as if the process had been killed
// there.
import { NodeTable } from '../../shared/document/index.ts'
import { decodeMessage } from '../../shared/schema/index.ts'
import { type FileMeta, StoreError, type VersionRecord } from '../../shared/store/index.ts'
import { newVersionId } from '../versions.ts'
import { newFileKey, newFileRecord } from '../workspace/rules.ts'
import type { BranchHost, StoredBranch } from './host.ts'

/**
 * A file's state in memory. `kinds` serves as the journal: change n is at index n - 1, and the
 * length is the number of the last change, 0 for a new file. `bases` keeps the base from the
 * branch's creation under the key `undefined`.
 */
interface MemoryFile {
  meta: FileMeta
  table: NodeTable
  kinds: string[]
  versions: (VersionRecord & { table: NodeTable })[]
  nextSession: number
  record: StoredBranch | null
  bases: Map<number | undefined, NodeTable>
}

export class MemoryBranchHost implements BranchHost {
  readonly files = new Map<string, MemoryFile>()
  /**
   * Only collects timers. Nothing in this class runs them, so a test has to call `run` itself.
   * `clearTimeout` leaves the entry in the list.
   */
  readonly timers: { run: () => void; at: number }[] = []
  time = 1000
  person = { id: 'me' as string | null, name: null }
  /** Number of the first write that fails. All writes after it fail too. */
  firstFailingWrite = Number.POSITIVE_INFINITY
  writes = 0

  addFile(table: NodeTable, meta: Partial<FileMeta> = {}): string {
    const fileKey = newFileKey()
    const file = { table, kinds: [], versions: [], nextSession: 1, record: null, bases: new Map() }
    this.files.set(fileKey, {
      ...file,
      meta: { ...newFileRecord(fileKey, 'Main', null, this.time), ...meta },
    })
    return fileKey
  }

  file(fileKey: string): MemoryFile {
    const file = this.files.get(fileKey)
    if (!file) throw new StoreError('not-found', `no file ${fileKey}`)
    return file
  }

  /**
   * Counts the attempt before running `change`, so a failing write leaves the state as it was.
   * With `firstFailingWrite` at 3, writes 1 and 2 go through and the third throws. Being async, it
   * also turns errors thrown in `change` into rejections.
   */
  private async write<T>(change: () => T): Promise<T> {
    if (++this.writes >= this.firstFailingWrite) throw new StoreError('disk-full', 'The disk is full')
    return change()
  }

  /**
   * Simulates a user's change. It bypasses `write`, so it can't fail on a full disk and doesn't
   * shift the count.
   */
  edit(fileKey: string, change: (table: NodeTable) => NodeTable) {
    const file = this.file(fileKey)
    file.table = change(file.table)
    file.kinds.push('user')
  }

  now = () => this.time
  log = () => {}
  user = () => this.person
  getMeta = (fileKey: string) => this.files.get(fileKey)?.meta
  isTrashed = (fileKey: string) => this.file(fileKey).meta.trashedAt !== null
  allFileRecords = () => [...this.files.values()].map(({ meta }) => meta)
  isDeleted = async (fileKey: string) => !this.files.has(fileKey)
  turnIntoSeparateFile = async (fileKey: string) => void (await this.patchMeta(fileKey, { branch: null }))
  patchMeta = (fileKey: string, patch: Partial<FileMeta>) =>
    this.write(() => Object.assign(this.file(fileKey).meta, patch))
  flush = async () => {}
  /**
   * Returns a copy because callers change the table in place: `MergePreviews.make` removes the
   * marks from it, which must not reach the file.
   */
  headTable = async (fileKey: string) => ({
    table: this.file(fileKey).table.clone(),
    seq: this.file(fileKey).kinds.length,
  })
  headSeq = async (fileKey: string) => this.file(fileKey).kinds.length
  addVersion: BranchHost['addVersion'] = (fileKey, { kind, title = null, description = null }) =>
    this.write(() => {
      const { table, kinds, versions } = this.file(fileKey)
      const record: VersionRecord = {
        id: newVersionId(),
        kind,
        title,
        description,
        createdAt: this.time,
        seq: kinds.length,
        sizeBytes: 0,
        blobRefs: [],
        restoredFrom: null,
        libraryVersion: null,
      }
      versions.push({ ...record, table: table.clone() })
      return record
    })
  dropVersion = async () => {}
  appendSystem: BranchHost['appendSystem'] = (fileKey, message, { kind, expectSeq }) =>
    this.write(() => {
      const file = this.file(fileKey)
      // Takes the batch only if nothing was added since the caller read the file. With `expectSeq`
      // 4 and four changes, it becomes change 5, which `batchKindAt` finds at index 4.
      if (file.kinds.length !== expectSeq) throw new StoreError('stale', 'The file changed meanwhile')
      file.table = file.table.clone()
      file.table.apply(decodeMessage(message))
      file.kinds.push(kind)
    })
  batchKindAt = async (fileKey: string, seq: number) => this.file(fileKey).kinds[seq - 1] ?? null
  /**
   * Advances the counter, then subtracts `size` to get the block's start. From 1, a block of 10
   * returns 1 and leaves 11 for the next call.
   */
  reserveSessionBlock = (fileKey: string, size: number) =>
    this.write(() => (this.file(fileKey).nextSession += size) - size)
  createBranchFile: BranchHost['createBranchFile'] = ({ fromFileKey, versionId, name, branch }) =>
    this.write(() => {
      const version = this.file(fromFileKey).versions.find(({ id }) => id === versionId)!
      return this.file(this.addFile(version.table.clone(), { name, branch })).meta
    })
  deleteBranchFile = (fileKey: string) =>
    this.write(() => {
      this.files.delete(fileKey)
    })
  /**
   * Copies on loading, as `saveRecord` does on saving, so changes to a record object don't count
   * until it is saved.
   */
  loadRecord = async (fileKey: string) => structuredClone(this.file(fileKey).record)
  saveRecord = (record: StoredBranch) =>
    this.write(() => {
      this.file(record.branchFileKey).record = structuredClone(record)
    })
  writeBaseFromVersion: BranchHost['writeBaseFromVersion'] = (branchFileKey, mainFileKey, versionId, seq) =>
    this.write(() => {
      const { table } = this.file(mainFileKey).versions.find(({ id }) => id === versionId)!
      this.file(branchFileKey).bases.set(seq, table)
    })
  writeBase = (branchFileKey: string, snapshot: Uint8Array, seq?: number) =>
    this.write(() => {
      this.file(branchFileKey).bases.set(seq, NodeTable.fromMessage(decodeMessage(snapshot)))
    })
  /**
   * The stored table may be the very object held by a version, so callers get a copy. If no base
   * exists under `seq`, the promise rejects, and `MergePreviews.make` relies on that to fetch one.
   */
  readBase = async (branchFileKey: string, seq?: number) => this.file(branchFileKey).bases.get(seq)!.clone()
  libraryVersionOf = async () => null
  setTimeout = (run: () => void, ms: number) => this.timers.push({ run, at: this.time + ms })
  clearTimeout = () => {}
}
