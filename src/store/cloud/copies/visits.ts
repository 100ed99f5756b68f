import type { Aged } from '../../../shared/store/index.ts'
import type { Time } from '../link-host.ts'
import type { CloudLinks } from '../links.ts'
import type { Workplace } from '../workplace.ts'

/** ms that a room stays joined after the last visitor: a merge follows its preview. */
const LINGER = 30_000
/** ms that whoever copies a file waits for what others did in it, and between two looks. */
const PATIENCE = 5000
const LOOK_AGAIN = 50
/** ms in which nobody waits again, once that was in vain: somebody may copy a hundred files. */
const REST = 10_000

interface Visit {
  guests: number
  cancelEnd: () => void
  /** Leaves the file to the other pages of the browser. */
  unfollow: () => void
}

interface VisitsHost {
  time: Time
  /** Whether the room is joined anyway by now. */
  isWanted(fileKey: string): boolean
  sharing?: Workplace['sharing']
}

/** Joins the room of a file that nobody has open, for as long as something needs it caught up. */
export class Visits {
  readonly #visits = new Map<string, Visit>()
  #restsUntil = Number.NEGATIVE_INFINITY

  constructor(
    private readonly links: CloudLinks,
    private readonly host: VisitsHost,
  ) {}

  /** Answers what ends the visit. */
  begin(fileKey: string, linger = LINGER): () => void {
    const { links, host } = this
    let visit = this.#visits.get(fileKey)
    if (!links.signedIn || !links.record(fileKey) || (!visit && links.live(fileKey))) return () => {}
    visit ??= { guests: 0, cancelEnd() {}, unfollow: host.sharing?.follow(fileKey) ?? (() => {}) }
    this.#visits.set(fileKey, visit)
    visit.cancelEnd()
    visit.guests++
    links.join(fileKey)
    const own = visit
    let isOver = false
    return () => {
      if (isOver) return
      isOver = true
      if (--own.guests > 0) return
      own.cancelEnd = host.time.after(linger, () => {
        // somebody may have signed in anew meanwhile
        if (this.#visits.get(fileKey) !== own || own.guests > 0) return
        this.#visits.delete(fileKey)
        own.unfollow()
        if (!host.isWanted(fileKey)) links.part(fileKey)
      })
    }
  }

  /**
   * Gets what others did in a shared file before it is copied. Where its room is out of reach, the answer says how old the
   * copy is.
   */
  async catchUp(fileKey: string): Promise<Aged> {
    const { links, host } = this
    const record = links.record(fileKey)
    // nobody else has anything of it yet
    if (!record || record.pendingUpload) return {}
    const link = () => links.live(fileKey)
    const { sharing, time } = host
    // the page that has it open keeps it in step
    if (!link() && (await sharing?.isTaken(fileKey))) return {}
    const leave = this.begin(fileKey)
    // it may wait for its next try
    if (link()?.connection === 'offline') links.rejoin(fileKey)
    const waits = time.now() >= this.#restsUntil
    const end = time.now() + (waits ? PATIENCE : 0)
    // a page of a browser gets the file a moment later
    const isComing = () => (link() ? !link()!.isOutOfReach : links.signedIn && sharing !== undefined)
    while (link()?.connection !== 'live' && isComing() && time.now() < end)
      await new Promise<void>((done) => void time.after(LOOK_AGAIN, done))
    leave()
    if (link()?.connection === 'live') return {}
    if (waits && link()) this.#restsUntil = time.now() + REST
    return { seenAt: links.record(fileKey)?.seenAt ?? null }
  }
}
