import { useSyncExternalStore } from 'react'
import { Emitter } from '../../../../shared/store/emitter.ts'
import type { BranchEvent, BranchRecord, StoreClient } from '../../../../shared/store/index.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor } from '../../controller/hooks.ts'
import { Store } from '../../controller/store.ts'
import { perFile } from '../../per-file.ts'

export type BranchWindow =
  { kind: 'create' | 'branches' } | { kind: 'review' | 'update'; branchFileKey: string }

export interface BranchingState {
  /** Of the open file, when it is a branch. */
  record: BranchRecord | null
  mainName: string | null
  /** The main file moved on since the branch was made or last updated. */
  mainChanged: boolean
  /** Until then nothing is said of the main file's changes. */
  quietUntil: number
  window: BranchWindow | null
}

/** Somebody who edits the main file at the same time would bring a dismissed notice back every second. */
const QUIET_MS = 10 * 60_000

/** What an open file knows of its branch, and of its main file. */
export class Branching {
  readonly state = new Store<BranchingState>({
    record: null,
    mainName: null,
    mainChanged: false,
    quietUntil: 0,
    window: null,
  })
  /** Somebody at this computer merges a branch into the open file. */
  readonly merging = new Emitter<void>()
  readonly #store: StoreClient
  readonly #stops: readonly (() => void)[]
  #reading = 0

  constructor(
    readonly fileKey: string,
    store = getStoreClient(),
  ) {
    this.#store = store
    this.#stops = [
      store.branches.watch((event) => this.#follow(event)),
      // work that its branch didn't take goes on in a file of its own
      store.workspace.watch((event) => {
        const isFreed = event.type === 'file.updated' && event.file.fileKey === fileKey && !event.file.branch
        if (isFreed && this.state.get().record) void this.#take(null, ++this.#reading)
      }),
    ]
    void this.refresh()
  }

  get branches(): StoreClient['branches'] {
    return this.#store.branches
  }

  /** Of the open file or, on a branch, of the file that it came from. */
  get mainFileKey(): string {
    return this.state.get().record?.mainFileKey ?? this.fileKey
  }

  dispose(): void {
    this.#reading = Number.NaN
    for (const stop of this.#stops) stop()
  }

  async refresh(): Promise<void> {
    const reading = ++this.#reading
    // a file that is no branch is refused
    const record = await this.branches.get(this.fileKey).catch(() => null)
    await this.#take(record, reading)
  }

  #follow(event: BranchEvent) {
    if (event.type === 'branch.main-changed') {
      if (event.branchFileKey === this.fileKey) this.state.set({ mainChanged: true })
    } else if (event.type === 'branch.merging' && event.branch.mainFileKey === this.fileKey)
      this.merging.emit()
    else if (event.branch.branchFileKey === this.fileKey) void this.#take(event.branch, ++this.#reading)
  }

  /** Answers come in any order: only the last asked for counts. */
  async #take(record: BranchRecord | null, reading: number) {
    if (!record) {
      if (reading === this.#reading) this.state.set({ record, mainChanged: false })
      return
    }
    const { mainName, record: before } = this.state.get()
    const isKnown = mainName !== null && before?.mainFileKey === record.mainFileKey
    const [name, status] = await Promise.all([
      isKnown ? mainName : this.fileName(record.mainFileKey),
      record.status === 'active' ? this.branches.mainStatus(this.fileKey).catch(() => null) : null,
    ])
    if (reading === this.#reading)
      this.state.set({ record, mainName: name, mainChanged: status?.changed === true })
  }

  fileName(fileKey: string): Promise<string | null> {
    return this.#store.workspace.getFile(fileKey).then(
      ({ name }) => name,
      () => null,
    )
  }

  /** For whoever was asked for one, or has an answer; a branch that is merged or archived has none any more. */
  async showReview(): Promise<void> {
    const record = await this.branches.get(this.fileKey).catch(() => null)
    if (record?.status === 'active') this.open({ kind: 'review', branchFileKey: this.fileKey })
  }

  open(window: BranchWindow | null): void {
    this.state.set({ window })
  }

  dismissNotice(): void {
    this.state.set({ quietUntil: Date.now() + QUIET_MS })
  }
}

const branchingIn = perFile(({ source: { fileKey } }: Pick<EditorController, 'source'>) => {
  const branching = fileKey ? new Branching(fileKey) : null
  return { branching, dispose: () => branching?.dispose() }
})

/** Null for a document that is no file of the workspace. */
export const branchingOf = (ed: Pick<EditorController, 'source'>): Branching | null =>
  branchingIn(ed).branching

const NONE = new Store<BranchingState>({
  record: null,
  mainName: null,
  mainChanged: false,
  quietUntil: 0,
  window: null,
})

/** `select` must answer a kept value, not make a new object. */
export function useBranching<R>(select: (state: BranchingState) => R): R {
  const { subscribe, get } = branchingOf(useEditor())?.state ?? NONE
  return useSyncExternalStore(subscribe, () => select(get()))
}
