import { CLOSE } from '../../src/shared/cloud/room.ts'
import type { Db } from '../engines/db.ts'
import { readFrames } from './frames.ts'
import type { Session } from './session.ts'

const MB = 1024 * 1024
/** Frames on their way to one who catches up. */
const PAGE = 4 * MB
/** The same for everybody together. */
const MOST = 64 * PAGE
/** ms that somebody may take for a page while others wait for room. */
const PATIENCE = 10_000

/** Sends what people missed. Who doesn't read it holds memory: with many of them, they have to come back later. */
export class Replay {
  /** Pages on their way, the oldest first. */
  readonly #pages = new Set<{ session: Session; size: number; since: number }>()

  constructor(readonly db: Db) {}

  async sendPage(session: Session): Promise<void> {
    while (this.#size > MOST && !session.ended) await this.#makeRoom()
    const { room } = session
    const frames = await readFrames(this.db, room.key, session.at, room.head, PAGE)
    if (session.ended) return
    const size = frames.reduce((sum, { bytes }) => sum + bytes.length, 0)
    const page = { session, size, since: performance.now() }
    this.#pages.add(page)
    for (const frame of frames) session.sendFrame(frame)
    await session.drained()
    this.#pages.delete(page)
  }

  get #size(): number {
    return [...this.#pages].reduce((sum, { size }) => sum + size, 0)
  }

  #makeRoom(): Promise<void> {
    const [{ session, since }] = this.#pages
    if (performance.now() - since > PATIENCE && !session.ended) {
      session.room.end(session, CLOSE.moving)
      // it may not read that either
      session.socket.terminate()
    }
    return new Promise((done) => setTimeout(done, 50))
  }
}
