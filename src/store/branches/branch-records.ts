import { type BranchEvent, type BranchRecord, Emitter } from '../../shared/store/index.ts'
import { SerialQueue } from '../serial-queue.ts'
import type { BranchHost, StoredBranch } from './host.ts'
import { missingBranchError } from './records.ts'

/**
 * Holds the records of all branches on this device, and makes sure that each record is changed by one task at a time.
 */
export class BranchRecords {
  readonly events = new Emitter<BranchEvent>()
  /** Called before a branch's record is used. Finishes or discards a merge that was interrupted. */
  finishInterrupted: (record: StoredBranch) => Promise<StoredBranch> = async (record) => record
  readonly #records = new Map<string, StoredBranch>()
  readonly #queues = new Map<string, SerialQueue>()
  #loading?: Promise<void>

  constructor(private readonly host: BranchHost) {}

  load(): Promise<void> {
    this.#loading ??= this.#load()
    return this.#loading
  }

  async #load() {
    const { host } = this
    for (const { fileKey, branch } of [...host.allFileRecords()]) {
      if (!branch) continue
      try {
        const record = await host.loadRecord(fileKey)
        // the program ended while this branch was being created, so turn it into an ordinary file that users can see
        if (!record) await host.patchMeta(fileKey, { branch: null })
        else this.#records.set(fileKey, record)
        if (record) await this.finishInterrupted(record)
      } catch (error) {
        host.log('warn', `branch ${fileKey}: its record couldn't be read`, error)
      }
    }
  }

  /** Whether the record's file is still a branch. It becomes a separate file if the user loses access to the branch. */
  #isBranch = ({ branchFileKey }: StoredBranch) => this.host.getMeta(branchFileKey)?.branch !== null

  findBranch(branchFileKey: string): StoredBranch | undefined {
    const record = this.findRecord(branchFileKey)
    return record && this.#isBranch(record) ? record : undefined
  }

  /** Returns a file's record, even if the file has just stopped being a branch. */
  findRecord(fileKey: string): StoredBranch | undefined {
    return this.#records.get(fileKey)
  }

  all(): StoredBranch[] {
    return [...this.#records.values()].filter(this.#isBranch)
  }

  branchesOf(mainFileKey: string): StoredBranch[] {
    return this.all().filter((record) => record.mainFileKey === mainFileKey)
  }

  async get(branchFileKey: string): Promise<StoredBranch> {
    await this.load()
    const record = this.findBranch(branchFileKey)
    if (!record) throw missingBranchError(branchFileKey)
    return record
  }

  /**
   * Runs tasks for a file one after another. A task that needs both a branch and its main file must wait for the main
   * file first. Otherwise two such tasks could block each other.
   */
  runInQueue<T>(fileKey: string, task: () => Promise<T>): Promise<T> {
    let queue = this.#queues.get(fileKey)
    if (!queue) this.#queues.set(fileKey, (queue = new SerialQueue()))
    return queue.run(task)
  }

  runOnBranch<T>(branchFileKey: string, task: (record: StoredBranch) => Promise<T>): Promise<T> {
    return this.runInQueue(branchFileKey, async () =>
      task(await this.finishInterrupted(await this.get(branchFileKey))),
    )
  }

  async save(record: StoredBranch): Promise<BranchRecord> {
    const { host } = this
    const { branchFileKey, mainFileKey, name, status } = record
    await host.saveRecord(record)
    this.#records.set(branchFileKey, record)
    const meta = host.getMeta(branchFileKey)
    const { branch } = meta ?? {}
    const isSame = branch?.mainFileKey === mainFileKey && branch.name === name && branch.status === status
    if (meta && (meta.name !== name || !isSame))
      await host.patchMeta(branchFileKey, { name, branch: { mainFileKey, name, status } })
    return withoutInternalFields(record)
  }

  /** Changes a branch's record, saves it and notifies listeners. Does nothing if `change` returns the same record. */
  change(
    branchFileKey: string,
    change: (record: StoredBranch) => StoredBranch | Promise<StoredBranch>,
  ): Promise<BranchRecord> {
    return this.runOnBranch(branchFileKey, async (record) => {
      const next = await change(record)
      if (next === record) return withoutInternalFields(record)
      const branch = await this.save(next)
      this.events.emit({ type: 'branch.updated', branch })
      return branch
    })
  }

  forget(fileKey: string) {
    this.#records.delete(fileKey)
  }
}

/** Returns a copy of a branch's record for pages, without the fields that only the store uses. */
export function withoutInternalFields(stored: StoredBranch): BranchRecord {
  const { merging: _, updating: _1, point: _2, merge: _3, ...record } = stored
  return structuredClone(record)
}
