import type { MultiplayerEvent } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { perFileService } from '../file-services.ts'
import type { DocumentSource } from '../source/document-source.ts'

/** Intervals and delays of the save status, in ms. */
export const SAVE_STATUS = {
  pollMs: 1000,
  /** Time without a connection to the service after which a shared file is shown as offline. */
  disconnectedMs: 10_000,
  /**
   * How long changes may be unsaved before the user is notified, in ms. On a busy device, saving can take several
   * seconds.
   */
  lateMs: 15_000,
  reminderEveryMs: 10 * 60_000,
  toastMs: 5000,
} as const

/**
 * Changes that aren't saved yet. `since` is when the oldest was made, or null if there are none; `last` is when changes
 * were last saved. Both in ms since the epoch.
 */
export interface UnsavedChanges {
  since: number | null
  last: number
}

/**
 * Returns the error that prevents changes from being saved. Returns null if there is none, even if some changes are
 * still being saved.
 */
export function unsavedError(source: DocumentSource): Error | null {
  const state = source.saveState?.()
  return state?.failed ?? state?.held ?? null
}

/** The facts from which the save status is derived. */
export interface SaveInputs {
  now: number
  shared: boolean
  connection: 'offline' | 'connecting' | 'live'
  downSince: number | null
  editedWhileDown: boolean
  local: UnsavedChanges
  server: UnsavedChanges | null
  refused?: string | null
}

export interface SaveStatus {
  icon: 'offline' | 'unsaved' | null
  reason: 'disconnected' | 'local' | 'server' | null
  unsaved: boolean
  online: boolean
  /**
   * Why the store doesn't accept changes, or null if it does. While changes are refused, the editor also shows a
   * separate notice.
   */
  refused: string | null
}

/** What the tracker reads of a shared file's state in the store. */
type SharedFileState = Pick<MultiplayerEvent['state'], 'shared' | 'connection'> &
  Partial<Pick<MultiplayerEvent['state'], 'unacked'>>

const isDisconnected = ({ shared, connection }: Pick<SaveInputs, 'shared' | 'connection'>) =>
  shared && connection !== 'live'

const isOverdue = (pending: UnsavedChanges | null, now: number): boolean =>
  pending?.since != null && now - Math.max(pending.since, pending.last) > SAVE_STATUS.lateMs

const hasUnsaved = (inputs: SaveInputs): boolean =>
  Boolean(inputs.refused) ||
  inputs.local.since !== null ||
  inputs.server?.since != null ||
  (isDisconnected(inputs) && inputs.editedWhileDown)

export function chooseSaveIcon(inputs: SaveInputs): Pick<SaveStatus, 'icon' | 'reason'> {
  const { now, downSince, local, server } = inputs
  const down = isDisconnected(inputs)
  if (down && downSince !== null && now - downSince > SAVE_STATUS.disconnectedMs)
    return { icon: 'offline', reason: 'disconnected' }
  if (isOverdue(local, now)) return { icon: down ? 'offline' : 'unsaved', reason: 'local' }
  if (!down && isOverdue(server, now)) return { icon: 'unsaved', reason: 'server' }
  return { icon: null, reason: null }
}

/** Tracks whether the open file's changes are saved. It only works while it has listeners. */
export class SaveStatusTracker {
  #inputs: SaveInputs = {
    now: Date.now(),
    shared: false,
    connection: 'offline',
    downSince: null,
    editedWhileDown: false,
    local: { since: null, last: 0 },
    server: null,
  }
  #key = ''
  readonly #listeners = new Set<() => void>()
  #offs: (() => void)[] = []
  #timer: ReturnType<typeof setTimeout> | undefined
  #state: SaveStatus | null = null

  constructor(readonly ed: EditorController) {}

  get fileKey(): string | undefined {
    return this.ed.source.fileKey
  }

  /** The current status. It stays the same object until something in it changes. */
  get state(): SaveStatus {
    const next = {
      ...chooseSaveIcon(this.#inputs),
      unsaved: hasUnsaved(this.#inputs),
      online: !isDisconnected(this.#inputs),
      refused: this.#inputs.refused ?? null,
    }
    const kept = this.#state
    const keys = Object.keys(next) as (keyof SaveStatus)[]
    if (kept && keys.every((key) => kept[key] === next[key])) return kept
    this.#state = next
    return next
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    const own = () => listener()
    this.#listeners.add(own)
    if (this.#listeners.size === 1) this.#start()
    return () => {
      if (this.#listeners.delete(own) && this.#listeners.size === 0) this.#stop()
    }
  }

  #start() {
    const { fileKey, ed } = this
    if (fileKey) {
      const { multiplayer } = getStoreClient()
      multiplayer.fileState(fileKey).then(
        (state) => this.#offs.length > 0 && this.updateFromFileState(state),
        // the request fails if there is no cloud service, and then no file is shared
        () => {},
      )
      this.#offs.push(
        multiplayer.watch((event) => {
          if (event.fileKey === fileKey) this.updateFromFileState(event.state)
        }),
      )
    }
    this.#offs.push(
      () => {
        clearTimeout(this.#timer)
        this.#timer = undefined
      },
      ed.engine.on('DOCUMENT_CHANGED', ({ kind }) => {
        if (this.#inputs.downSince !== null && kind !== 'SYSTEM') this.#set({ editedWhileDown: true })
        this.#pollLater()
      }),
    )
    this.refreshFromSource()
  }

  #pollLater() {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      this.refreshFromSource()
    }, SAVE_STATUS.pollMs)
  }

  #stop() {
    for (const off of this.#offs.splice(0)) off()
  }

  #set(patch: Partial<SaveInputs>) {
    this.#inputs = { ...this.#inputs, ...patch }
  }

  updateFromFileState({ shared, connection, unacked }: SharedFileState): void {
    const down = isDisconnected({ shared, connection })
    const { downSince, editedWhileDown } = this.#inputs
    this.#set({
      shared,
      connection,
      downSince: down ? (downSince ?? Date.now()) : null,
      editedWhileDown: down && editedWhileDown,
      server: unacked ? { since: unacked.since, last: unacked.lastAckAt } : null,
    })
    this.refreshFromSource()
  }

  refreshFromSource(): void {
    const saved = this.ed.source.saveState?.()
    this.#set({
      now: Date.now(),
      local: { since: saved?.pendingSince ?? null, last: saved?.lastSavedAt ?? 0 },
      refused: unsavedError(this.ed.source)?.message ?? null,
    })
    const { icon, reason, unsaved, online, refused } = this.state
    // Poll only while changes are unsaved or the connection is interrupted. At other times, the status can only change
    // through an edit or an event of the store.
    if (unsaved || (!online && icon === null)) this.#pollLater()
    const key = [icon, reason, unsaved, online, refused].join('|')
    if (key === this.#key) return
    this.#key = key
    for (const listener of [...this.#listeners]) listener()
  }
}

export const saveStatusOf = perFileService((ed: EditorController) => new SaveStatusTracker(ed))
