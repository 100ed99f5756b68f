import { CLOSE } from '../../src/shared/cloud/room.ts'
import type { Service } from '../service.ts'
import type { Session } from './room-session.ts'
import { readStoredFrames } from './stored-changes.ts'

/** Size of the pages in which clients get the changes that they have missed, in bytes */
const PAGE_BYTES = 4 * 1024 * 1024
/** Maximum number of pages that are being sent at the same time */
const MAX_PAGES = 64
/** Maximum number of pages that are being sent to a single user at the same time */
const MAX_PAGES_PER_USER = 8
/** How long a client may take to receive a page while others wait, in ms */
const MAX_RECEIVE_MS = 10_000
/** How often waiting clients check whether they can get a page, in ms */
const CHECK_INTERVAL_MS = 50

/**
 * Disconnects a client whose local copy can't be updated with the stored changes. The client then loads the file again.
 * `hasUnknownChanges` means that the copy contains changes that the service never had or has lost.
 */
export function disconnectOutdatedClient(session: Session, hasUnknownChanges = false): void {
  session.say(
    hasUnknownChanges
      ? { t: 'error', code: 'parted', message: 'This copy has changes that the file lacks' }
      : { t: 'error', code: 'too-old', message: 'The file’s history doesn’t reach back to this copy' },
  )
  session.room.disconnect(session, CLOSE.tooOld)
}

/**
 * Sends clients the changes that they have missed, page by page. A page uses memory until the client has received it.
 * So the number of pages is limited, and slow clients are disconnected if others wait.
 */
export class MissedChangesSender {
  /** The pages that are being sent, the oldest first */
  readonly #pages = new Set<{ session: Session; since: number }>()

  constructor(readonly service: Pick<Service, 'db' | 'keys'>) {}

  async sendNextPage(session: Session): Promise<void> {
    while (!session.ended && !this.#canSendPage(session))
      await new Promise((done) => setTimeout(done, CHECK_INTERVAL_MS))
    if (session.ended) return
    const page = { session, since: performance.now() }
    this.#pages.add(page)
    try {
      const { room } = session
      const frames = await readStoredFrames(this.service, room.key, session.at, room.head, PAGE_BYTES)
      if (session.ended) return
      // Storing a new snapshot deletes old changes. If this happened while the client waited, some changes that it
      // needs are gone, and it must load the file again.
      if (frames[0]?.seq !== session.at + 1) return disconnectOutdatedClient(session)
      for (const frame of frames) session.sendFrame(frame)
      await session.drained()
    } finally {
      this.#pages.delete(page)
    }
  }

  #canSendPage({ sitter }: Session): boolean {
    const pages = [...this.#pages]
    const own = pages.filter(({ session }) => session.sitter.userId === sitter.userId)
    const crowd = own.length >= MAX_PAGES_PER_USER ? own : pages.length >= MAX_PAGES ? pages : []
    const slow = crowd.find(
      ({ session, since }) => !session.ended && performance.now() - since > MAX_RECEIVE_MS,
    )
    if (slow) {
      slow.session.room.disconnect(slow.session, CLOSE.moving)
      // Don't close the connection normally, because a client that doesn't read its data wouldn't notice that either.
      slow.session.socket.terminate()
    }
    return crowd.length === 0
  }
}
