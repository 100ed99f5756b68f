import { COUNTS } from '../../src/shared/cloud/limits.ts'
import { CLOSE } from '../../src/shared/cloud/room.ts'
import type { Room } from './room.ts'
import type { Session } from './session.ts'

/** ms between two messages of what everybody does: the more there are, the rarer. */
const pauseFor = (people: number) => (people <= 20 ? 50 : people <= 60 ? 100 : 250)

/** What the people in a room do: pointers, selections, whom they follow. Only the newest state counts. */
export class Presence {
  readonly #changed = new Set<Session>()
  #timer: NodeJS.Timeout | undefined

  constructor(readonly room: Room) {}

  set(session: Session, data: unknown): void {
    const { looks } = session
    session.presence = data
    // its computer came in while others had the file open: it comes anew, and hears what is left for it
    if (!looks && session.looks && !this.room.isSeated(session)) return this.room.end(session, CLOSE.moving)
    const observed = (data as { observing?: unknown } | null)?.observing
    for (const other of this.room.sessions)
      if (other.id === observed && other.cursorHidden) this.#show(other, 'observed')
    if (!session.cursorHidden) this.#send(session)
    if (looks && !session.looks) this.room.makeWay(session)
  }

  forget(session: Session): void {
    this.#changed.delete(session)
  }

  showNext(): void {
    const looking = [...this.room.sessions].filter(({ looks }) => looks)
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
        this.room.say({ t: 'presence', sessionID: each.id, data: each.presence }, (other) => other !== each)
      this.#changed.clear()
    }, pauseFor(this.room.sessions.size))
  }
}
