import type { CopyAge } from '../../../shared/store/index.ts'
import type { CloudHost } from '../cloud-host.ts'
import type { TimeSource } from '../link-host.ts'
import type { CloudLinks } from '../links.ts'

/**
 * How long a file stays connected after its last use, in ms. The next use often follows soon, for example a merge after
 * its preview.
 */
const LINGER = 30_000
/** How long to wait for others' latest changes before a file is copied, in ms. */
const UPDATE_TIMEOUT = 5000
/** How often to check whether a file is up to date, in ms. */
const POLL_INTERVAL = 50
/**
 * After the service couldn't be reached, files that are copied within this time don't wait for it, in ms. Otherwise
 * copying a hundred files offline would take minutes.
 */
const NO_WAIT_MS = 10_000

interface Visit {
  /** Number of tasks that need the connection now. */
  guests: number
  cancelEnd: () => void
  /** Lets another page of the browser connect the file again. */
  unfollow: () => void
}

interface VisitsHost {
  time: TimeSource
  /** Whether the file has to stay connected for another reason, for example because it is open. */
  isWanted(fileKey: string): boolean
  sharing?: CloudHost['sharing']
}

/** Temporarily connects shared files that aren't open, for example to copy them with the latest changes. */
export class TemporaryConnections {
  readonly #visits = new Map<string, Visit>()
  #restsUntil = Number.NEGATIVE_INFINITY

  constructor(
    private readonly links: CloudLinks,
    private readonly host: VisitsHost,
  ) {}

  /** Connects a file. Returns a function that must be called when the connection isn't needed any more. */
  connect(fileKey: string, lingerMs = LINGER): () => void {
    const { links, host } = this
    let visit = this.#visits.get(fileKey)
    if (!links.signedIn || !links.record(fileKey) || (!visit && links.connectionOf(fileKey))) return () => {}
    visit ??= { guests: 0, cancelEnd() {}, unfollow: host.sharing?.follow(fileKey) ?? (() => {}) }
    this.#visits.set(fileKey, visit)
    visit.cancelEnd()
    visit.guests++
    links.connect(fileKey)
    const own = visit
    let isOver = false
    return () => {
      if (isOver) return
      isOver = true
      if (--own.guests > 0) return
      own.cancelEnd = host.time.after(lingerMs, () => {
        // the connection may be in use again
        if (this.#visits.get(fileKey) !== own || own.guests > 0) return
        this.#visits.delete(fileKey)
        own.unfollow()
        if (!host.isWanted(fileKey)) links.disconnect(fileKey)
      })
    }
  }

  /**
   * Downloads the latest changes of other users before a file is copied. If the service can't be reached, returns when
   * the local copy was last up to date.
   */
  async waitUntilUpToDate(fileKey: string): Promise<CopyAge> {
    const { links, host } = this
    const record = links.record(fileKey)
    // while the first content isn't uploaded, no other user can have changed the file
    if (!record || record.pendingUpload) return {}
    const link = () => links.connectionOf(fileKey)
    const { sharing, time } = host
    // another page of the browser has the file open and keeps it up to date
    if (!link() && (await sharing?.isTaken(fileKey))) return {}
    const leave = this.connect(fileKey)
    // connect now instead of waiting for the next attempt
    if (link()?.connection === 'offline') links.reconnect(fileKey)
    const waits = time.now() >= this.#restsUntil
    const end = time.now() + (waits ? UPDATE_TIMEOUT : 0)
    // in a browser, it takes a moment until this page may connect the file
    const isComing = () => (link() ? !link()!.isServiceUnreachable : links.signedIn && sharing !== undefined)
    while (link()?.connection !== 'live' && isComing() && time.now() < end)
      await new Promise<void>((done) => void time.after(POLL_INTERVAL, done))
    leave()
    if (link()?.connection === 'live') return {}
    if (waits && link()) this.#restsUntil = time.now() + NO_WAIT_MS
    return { seenAt: links.record(fileKey)?.seenAt ?? null }
  }
}
