import { COMPACT_EVERY, ROOM_TIMES, type RoomPeer, type RoomRole } from '../../shared/cloud/room.ts'
import type { TimeSource } from './link-host.ts'

/** The state of a client's connection to a shared file, as far as it decides who uploads snapshots. */
export interface ClientState {
  /** The client's number in the file's session. Later clients have higher numbers. */
  sessionID: number
  role: RoomRole
  limited: boolean
  peers: Iterable<RoomPeer>
  /** Number of the last change that this client has. */
  since: number
  /** Number of the last change that is part of the snapshot at the service. */
  snapshotSeq: number
  /** Number of this client's changes that the service hasn't acknowledged yet. */
  pending: number
}

/**
 * Whether this client uploads the snapshots of a shared file. The owner's client does. If the owner isn't connected, it
 * is the client of the editor who has been connected longest.
 */
export function isSnapshotUploader({ role, limited, peers, sessionID }: ClientState): boolean {
  if (role === 'owner') return true
  if (role === 'viewer' || limited) return false
  return [...peers].every(
    (peer) => peer.role === 'viewer' || (peer.role !== 'owner' && peer.sessionID > sessionID),
  )
}

/**
 * Uploads a new snapshot of a shared file from time to time, so that a client that opens the file needn't download its
 * whole history.
 */
export class SnapshotSchedule {
  #isRunning = false
  #lastAt = Number.NEGATIVE_INFINITY
  #cancel = () => {}

  constructor(
    private readonly time: TimeSource,
    /** Returns null while the file isn't connected. */
    private readonly standing: () => ClientState | null,
    /**
     * Uploads the document as it is after the change number `seq`. Returns false without uploading it if it has changed
     * since.
     */
    private readonly send: (seq: number) => Promise<boolean>,
  ) {}

  /**
   * Called after each change from the service. Uploads a snapshot at once if many changes have come since the last one,
   * otherwise when none has come for a minute.
   */
  scheduleUpload(): void {
    this.#cancel()
    this.#cancel = this.time.after(ROOM_TIMES.quietCompact, () => this.#uploadIfDue(true))
    this.#uploadIfDue(false)
  }

  stop(): void {
    this.#cancel()
  }

  #uploadIfDue(isQuiet: boolean): void {
    const standing = this.standing()
    if (!standing || this.#isRunning || standing.pending > 0) return
    const past = standing.since - standing.snapshotSeq
    const isDue = isQuiet
      ? past > 0 && this.time.now() - this.#lastAt >= ROOM_TIMES.quietCompactEvery
      : past >= COMPACT_EVERY
    if (!isDue || !isSnapshotUploader(standing)) return
    this.#isRunning = true
    const done = () => {
      this.#isRunning = false
    }
    this.send(standing.since)
      .then((isSent) => {
        if (isSent) this.#lastAt = this.time.now()
      })
      .then(done, done)
  }
}
