import { useSyncExternalStore } from 'react'
import { Emitter } from '../../../../shared/store/emitter.ts'
import type { BranchEvent, BranchRecord, StoreClient } from '../../../../shared/store/index.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useEditor } from '../../controller/hooks.ts'
import { Store } from '../../controller/store.ts'
import { perFileService } from '../../file-services.ts'

export type BranchWindow =
  { kind: 'create' | 'branches' } | { kind: 'review' | 'update'; branchFileKey: string }

export interface BranchingState {
  /** The open file's branch record, or null if the file isn't a branch. */
  record: BranchRecord | null
  mainName: string | null
  /** Whether the main file has changed since the branch was created or last updated. */
  mainChanged: boolean
  /** Until this time, in ms since 1970, the notice about changes in the main file stays hidden. */
  quietUntil: number
  window: BranchWindow | null
}

/**
 * How long a dismissed notice stays hidden. Without this, it would reappear with every edit that a user makes in the
 * main file.
 */
const NOTICE_QUIET_MS = 10 * 60_000

/**
 * The branch state of an open file. If the file is a branch, this includes its branch record and the state of its main
 * file.
 */
export class Branching {
  readonly state = new Store<BranchingState>({
    record: null,
    mainName: null,
    mainChanged: false,
    quietUntil: 0,
    window: null,
  })
  /** Emitted when a branch is about to be merged into the open file from this device. */
  readonly mergeStarted = new Emitter<void>()
  readonly #store: StoreClient
  readonly #stops: readonly (() => void)[]
  #lastRequest = 0

  constructor(
    readonly fileKey: string,
    store = getStoreClient(),
  ) {
    this.#store = store
    this.#stops = [
      store.branches.watch((event) => this.#follow(event)),
      // If the service refuses the changes of a branch, the branch becomes an ordinary file. It then no longer has a
      // branch record.
      store.workspace.watch((event) => {
        const isFreed = event.type === 'file.updated' && event.file.fileKey === fileKey && !event.file.branch
        if (isFreed && this.state.get().record) void this.#take(null, ++this.#lastRequest)
      }),
    ]
    void this.reloadBranchRecord()
  }

  get branches(): StoreClient['branches'] {
    return this.#store.branches
  }

  /**
   * The key of the main file. On a branch, this is the file that the branch was created from; otherwise the open file.
   */
  get mainFileKey(): string {
    return this.state.get().record?.mainFileKey ?? this.fileKey
  }

  dispose(): void {
    this.#lastRequest = Number.NaN
    for (const stop of this.#stops) stop()
  }

  async reloadBranchRecord(): Promise<void> {
    const reading = ++this.#lastRequest
    // This request fails if the file isn't a branch.
    const record = await this.branches.get(this.fileKey).catch(() => null)
    await this.#take(record, reading)
  }

  #follow(event: BranchEvent) {
    if (event.type === 'branch.main-changed') {
      if (event.branchFileKey === this.fileKey) this.state.set({ mainChanged: true })
    } else if (event.type === 'branch.merging' && event.branch.mainFileKey === this.fileKey)
      this.mergeStarted.emit()
    else if (event.branch.branchFileKey === this.fileKey) void this.#take(event.branch, ++this.#lastRequest)
  }

  /**
   * Updates the state with a loaded record. Ignored if a newer request (with a higher `request` number) has been made
   * since.
   */
  async #take(record: BranchRecord | null, request: number) {
    if (!record) {
      if (request === this.#lastRequest) this.state.set({ record, mainChanged: false })
      return
    }
    const { mainName, record: before } = this.state.get()
    const isKnown = mainName !== null && before?.mainFileKey === record.mainFileKey
    const [name, status] = await Promise.all([
      isKnown ? mainName : this.loadFileName(record.mainFileKey),
      record.status === 'active' ? this.branches.mainStatus(this.fileKey).catch(() => null) : null,
    ])
    if (request === this.#lastRequest)
      this.state.set({ record, mainName: name, mainChanged: status?.changed === true })
  }

  loadFileName(fileKey: string): Promise<string | null> {
    return this.#store.workspace.getFile(fileKey).then(
      ({ name }) => name,
      () => null,
    )
  }

  /**
   * Opens the review window after the user has clicked a notification about the review. Does nothing if the branch is
   * merged or archived.
   */
  async showReview(): Promise<void> {
    const record = await this.branches.get(this.fileKey).catch(() => null)
    if (record?.status === 'active') this.open({ kind: 'review', branchFileKey: this.fileKey })
  }

  open(window: BranchWindow | null): void {
    this.state.set({ window })
  }

  dismissNotice(): void {
    this.state.set({ quietUntil: Date.now() + NOTICE_QUIET_MS })
  }
}

const branchingIn = perFileService(({ source: { fileKey } }: Pick<EditorController, 'source'>) => {
  const branching = fileKey ? new Branching(fileKey) : null
  return { branching, dispose: () => branching?.dispose() }
})

/** Returns the branch state of an open file, or null if the document isn't a file in the workspace. */
export const branchingOf = (ed: Pick<EditorController, 'source'>): Branching | null =>
  branchingIn(ed).branching

const NO_BRANCHING = new Store<BranchingState>({
  record: null,
  mainName: null,
  mainChanged: false,
  quietUntil: 0,
  window: null,
})

/**
 * Returns a value from the branch state, and renders again when it changes. `select` must return a stored value: a new
 * object on each call would make the component render endlessly.
 */
export function useBranching<R>(select: (state: BranchingState) => R): R {
  const { subscribe, get } = branchingOf(useEditor())?.state ?? NO_BRANCHING
  return useSyncExternalStore(subscribe, () => select(get()))
}
