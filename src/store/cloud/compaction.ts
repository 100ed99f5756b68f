import { COMPACT_EVERY, ROOM_TIMES, type RoomPeer, type RoomRole } from '../../shared/cloud/room.ts'
import type { Time } from './link-host.ts'

/** How a live link stands to its room. */
export interface Standing {
  sessionID: number
  role: RoomRole
  limited: boolean
  peers: Iterable<RoomPeer>
  /** This copy's last frame, and the last in the room's snapshot. */
  since: number
  snapshotSeq: number
  pending: number
}

/** One copy of all in a room renews its snapshot: the owner's, else that of the editor who has been there longest. */
export function isCompactor({ role, limited, peers, sessionID }: Standing): boolean {
  if (role === 'owner') return true
  if (role === 'viewer' || limited) return false
  return [...peers].every(
    (peer) => peer.role === 'viewer' || (peer.role !== 'owner' && peer.sessionID > sessionID),
  )
}

/** Sees to it that nobody has to read a long history who opens the file. */
export class Compaction {
  #isRunning = false
  #lastAt = Number.NEGATIVE_INFINITY
  #cancel = () => {}

  constructor(
    private readonly time: Time,
    /** Null while the link isn't live. */
    private readonly standing: () => Standing | null,
    /** Sends the document as the room has it at this frame. False when it was about to change. */
    private readonly send: (seq: number) => Promise<boolean>,
  ) {}

  /** Something came from the room. */
  consider(): void {
    this.#cancel()
    this.#cancel = this.time.after(ROOM_TIMES.quietCompact, () => this.#compact(true))
    this.#compact(false)
  }

  stop(): void {
    this.#cancel()
  }

  #compact(isQuiet: boolean): void {
    const standing = this.standing()
    if (!standing || this.#isRunning || standing.pending > 0) return
    const past = standing.since - standing.snapshotSeq
    const isDue = isQuiet
      ? past > 0 && this.time.now() - this.#lastAt >= ROOM_TIMES.quietCompactEvery
      : past >= COMPACT_EVERY
    if (!isDue || !isCompactor(standing)) return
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
