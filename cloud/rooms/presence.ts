import { COUNTS } from '../../src/shared/cloud/limits.ts'
import { CLOSE } from '../../src/shared/cloud/room.ts'
import type { Room } from './room.ts'
import type { Session } from './room-session.ts'

/** Returns the time between two messages about what users are doing, in ms. It is longer if there are many users. */
const presenceIntervalFor = (userCount: number) => (userCount <= 20 ? 50 : userCount <= 60 ? 100 : 250)

/**
 * Distributes what the users of a file are doing: their pointers, selections and whom they follow. Only the latest
 * state of each is sent.
 */
export class Presence {
  readonly #changed = new Set<Session>()
  #timer: NodeJS.Timeout | undefined

  constructor(readonly room: Room) {}

  updatePresence(session: Session, data: unknown): void {
    const { hasFileOpen } = session
    session.presence = data
    // The client was connected in the background, and its user has just opened the file. If the file has reached its
    // limit of editors or cursors in the meantime, the client must connect again to get its new limits.
    if (!hasFileOpen && session.hasFileOpen && !this.room.areLimitsCurrent(session))
      return this.room.disconnect(session, CLOSE.moving)
    const observed = (data as { observing?: unknown } | null)?.observing
    for (const other of this.room.sessions)
      if (other.id === observed && other.cursorHidden) this.#show(other, 'observed')
    if (!session.cursorHidden) this.#send(session)
    if (hasFileOpen && !session.hasFileOpen) this.room.promoteWaitingClients(session)
  }

  removeUser(session: Session): void {
    this.#changed.delete(session)
  }

  showNextHiddenCursor(): void {
    const looking = [...this.room.sessions].filter(({ hasFileOpen }) => hasFileOpen)
    if (looking.filter((session) => !session.cursorHidden).length >= COUNTS.cursors) return
    const next = looking.find((session) => session.cursorHidden)
    if (next) this.#show(next, 'left')
  }

  #show(session: Session, why: 'observed' | 'left') {
    session.cursorHidden = false
    session.say({ t: 'cursor', why })
    if (session.presence !== undefined) this.#send(session)
  }

  #send(session: Session) {
    this.#changed.add(session)
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined
      for (const each of this.#changed)
        this.room.broadcast(
          { t: 'presence', sessionID: each.id, data: each.presence },
          (other) => other !== each,
        )
      this.#changed.clear()
    }, presenceIntervalFor(this.room.sessions.size))
  }
}
