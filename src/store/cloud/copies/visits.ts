import type { Time } from '../link-host.ts'
import type { CloudLinks } from '../links.ts'

/** ms that a room stays joined after the last visitor: a merge follows its preview. */
const LINGER = 30_000

interface Visit {
  guests: number
  cancelEnd: () => void
}

/** Joins the room of a file that nobody has open, for as long as something needs it caught up. */
export class Visits {
  readonly #visits = new Map<string, Visit>()

  constructor(
    private readonly links: CloudLinks,
    private readonly time: Time,
    /** Whether the room is joined anyway by now. */
    private readonly isWanted: (fileKey: string) => boolean,
  ) {}

  /** Answers what ends the visit. */
  begin(fileKey: string, linger = LINGER): () => void {
    const { links, time } = this
    let visit = this.#visits.get(fileKey)
    if (!links.signedIn || !links.record(fileKey) || (!visit && links.live(fileKey))) return () => {}
    visit ??= { guests: 0, cancelEnd() {} }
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
      own.cancelEnd = time.after(linger, () => {
        // somebody may have signed in anew meanwhile
        if (this.#visits.get(fileKey) !== own || own.guests > 0) return
        this.#visits.delete(fileKey)
        if (!this.isWanted(fileKey)) links.part(fileKey)
      })
    }
  }
}
