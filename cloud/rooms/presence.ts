import { COUNTS } from '../../src/shared/cloud/limits.ts'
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
    session.presence = data
    const observed = (data as { observing?: unknown } | null)?.observing
    for (const other of this.room.sessions)
      if (other.id === observed && other.cursorHidden) this.#show(other, 'observed')
    if (!session.cursorHidden) this.#send(session)
  }

  leave(session: Session): void {
    this.#changed.delete(session)
    const sessions = [...this.room.sessions]
    if (sessions.filter((other) => !other.cursorHidden).length >= COUNTS.cursors) return
    const next = sessions.find((other) => other.cursorHidden)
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
