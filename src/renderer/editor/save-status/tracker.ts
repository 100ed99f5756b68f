import type { MultiplayerEvent } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import type { EditorController } from '../controller/controller.ts'
import { perFile } from '../per-file.ts'
import type { DocumentSource } from '../source/contract.ts'

export const SAVE_STATUS = {
  pollMs: 1000,
  /** A shared file without its server this long shows as offline. */
  disconnectedMs: 10_000,
  /** Changes that wait longer than this for their place are worth a word: a busy machine takes some seconds. */
  lateMs: 15_000,
  reminderEveryMs: 10 * 60_000,
  toastMs: 5000,
} as const

/** Changes that wait: since when, and when the last ones got through. */
export interface Pending {
  since: number | null
  last: number
}

/** Why changes are not in the store, when it is more than a moment's wait. */
export function unsavedReason(source: DocumentSource): Error | null {
  const state = source.saveState?.()
  return state?.failed ?? state?.held ?? null
}

/** What the status is worked out from. */
export interface SaveInputs {
  now: number
  shared: boolean
  connection: 'offline' | 'connecting' | 'live'
  downSince: number | null
  editedWhileDown: boolean
  local: Pending
  server: Pending | null
  refused?: string | null
}

export interface SaveStatus {
  icon: 'offline' | 'unsaved' | null
  reason: 'disconnected' | 'local' | 'server' | null
  unsaved: boolean
  online: boolean
  /** Why the store doesn't take changes. The editor says so by itself, for as long as that is so. */
  refused: string | null
}

/** The store's word on a shared file. */
type FileState = Pick<MultiplayerEvent['state'], 'shared' | 'connection'> &
  Partial<Pick<MultiplayerEvent['state'], 'unacked'>>

const isDown = ({ shared, connection }: Pick<SaveInputs, 'shared' | 'connection'>) =>
  shared && connection !== 'live'

const waitingTooLong = (pending: Pending | null, now: number): boolean =>
  pending?.since != null && now - Math.max(pending.since, pending.last) > SAVE_STATUS.lateMs

const hasUnsaved = (inputs: SaveInputs): boolean =>
  Boolean(inputs.refused) ||
  inputs.local.since !== null ||
  inputs.server?.since != null ||
  (isDown(inputs) && inputs.editedWhileDown)

export function saveIcon(inputs: SaveInputs): Pick<SaveStatus, 'icon' | 'reason'> {
  const { now, downSince, local, server } = inputs
  const down = isDown(inputs)
  if (down && downSince !== null && now - downSince > SAVE_STATUS.disconnectedMs)
    return { icon: 'offline', reason: 'disconnected' }
  if (waitingTooLong(local, now)) return { icon: down ? 'offline' : 'unsaved', reason: 'local' }
  if (!down && waitingTooLong(server, now)) return { icon: 'unsaved', reason: 'server' }
  return { icon: null, reason: null }
}

/** Knows whether the open file's changes are safe; works only while somebody listens. */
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

  /** The same object while nothing changed. */
  get state(): SaveStatus {
    const next = {
      ...saveIcon(this.#inputs),
      unsaved: hasUnsaved(this.#inputs),
      online: !isDown(this.#inputs),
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
        (state) => this.#offs.length > 0 && this.take(state),
        // nobody shares files here
        () => {},
      )
      this.#offs.push(
        multiplayer.watch((event) => {
          if (event.fileKey === fileKey) this.take(event.state)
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
    this.poll()
  }

  #pollLater() {
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      this.poll()
    }, SAVE_STATUS.pollMs)
  }

  #stop() {
    for (const off of this.#offs.splice(0)) off()
  }

  #set(patch: Partial<SaveInputs>) {
    this.#inputs = { ...this.#inputs, ...patch }
  }

  take({ shared, connection, unacked }: FileState): void {
    const down = isDown({ shared, connection })
    const { downSince, editedWhileDown } = this.#inputs
    this.#set({
      shared,
      connection,
      downSince: down ? (downSince ?? Date.now()) : null,
      editedWhileDown: down && editedWhileDown,
      server: unacked ? { since: unacked.since, last: unacked.lastAckAt } : null,
    })
    this.poll()
  }

  poll(): void {
    const saved = this.ed.source.saveState?.()
    this.#set({
      now: Date.now(),
      local: { since: saved?.pendingSince ?? null, last: saved?.lastSavedAt ?? 0 },
      refused: unsavedReason(this.ed.source)?.message ?? null,
    })
    const { icon, reason, unsaved, online, refused } = this.state
    // else nothing changes until somebody edits, or the store tells
    if (unsaved || (!online && icon === null)) this.#pollLater()
    const key = [icon, reason, unsaved, online, refused].join('|')
    if (key === this.#key) return
    this.#key = key
    for (const listener of [...this.#listeners]) listener()
  }
}

export const saveStatusOf = perFile((ed: EditorController) => new SaveStatusTracker(ed))
