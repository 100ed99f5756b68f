import { CLOSE } from '../../src/shared/cloud/room.ts'
import type { Service } from '../service.ts'
import { readFrames } from './frames.ts'
import type { Session } from './session.ts'

/** Bytes of frames on their way to one who catches up. */
const PAGE = 4 * 1024 * 1024
/** Pages on their way at once: to everybody, and to one person's sockets. */
const MOST = 64
const EACH = 8
/** ms that somebody may take for a page while others wait for the place. */
const PATIENCE = 10_000
/** ms between two looks for a place. */
const LOOK = 50

/** The copy has to be fetched anew. `isPast`: it has frames that the room never had, or lost. */
export function endTooOld(session: Session, isPast = false): void {
  session.say(
    isPast
      ? { t: 'error', code: 'parted', message: 'This copy has changes that the file lacks' }
      : { t: 'error', code: 'too-old', message: 'The file’s history doesn’t reach back to this copy' },
  )
  session.room.end(session, CLOSE.tooOld)
}

/** Sends what people missed. A page that isn't read holds memory: so places are few, and nobody keeps one for long. */
export class Replay {
  /** The oldest first. */
  readonly #pages = new Set<{ session: Session; since: number }>()

  constructor(readonly service: Pick<Service, 'db' | 'keys'>) {}

  async sendPage(session: Session): Promise<void> {
    while (!session.ended && !this.#hasPlace(session)) await new Promise((done) => setTimeout(done, LOOK))
    if (session.ended) return
    const page = { session, since: performance.now() }
    this.#pages.add(page)
    try {
      const { room } = session
      const frames = await readFrames(this.service, room.key, session.at, room.head, PAGE)
      if (session.ended) return
      // a snapshot that was stored while this one waited may have taken its first frames away
      if (frames[0]?.seq !== session.at + 1) return endTooOld(session)
      for (const frame of frames) session.sendFrame(frame)
      await session.drained()
    } finally {
      this.#pages.delete(page)
    }
  }

  #hasPlace({ sitter }: Session): boolean {
    const pages = [...this.#pages]
    const own = pages.filter(({ session }) => session.sitter.userId === sitter.userId)
    const crowd = own.length >= EACH ? own : pages.length >= MOST ? pages : []
    const slow = crowd.find(({ session, since }) => !session.ended && performance.now() - since > PATIENCE)
    if (slow) {
      slow.session.room.end(slow.session, CLOSE.moving)
      // who reads nothing doesn't read that either
      slow.session.socket.terminate()
    }
    return crowd.length === 0
  }
}
