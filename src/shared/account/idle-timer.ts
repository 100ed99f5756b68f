import type { IdleNotice } from './state.ts'

/** How long before the automatic log-out the user is warned, in ms. */
const IDLE_WARNING_MS = 60_000
/**
 * Minimum time in ms between two reports to the server that the user is active. After a failed report, the next attempt
 * also waits this long.
 */
export const ACTIVITY_REPORT_INTERVAL_MS = 60_000
/**
 * How long before the automatic log-out to check with the server again, in ms. The user may have been active in another
 * tab or on another device.
 */
const LAST_CHECK_MS = 3_000
/** Longest delay that a JavaScript timer supports, in ms. */
const MAX_DELAY = 2 ** 31 - 1

/**
 * The last activity of a session's user, in ms since 1970, and the time without activity after which the session ends.
 * If `idleLimitMs` is null, the session never ends because of inactivity.
 */
export interface IdleSession {
  activeAt: number
  idleLimitMs: number | null
}

/** Parses the server's description of a session. Returns null if it is invalid. */
export function parseIdleSession(value: unknown): IdleSession | null {
  const { activeAt, idleLimitMs } = (value ?? {}) as Record<string, unknown>
  if (typeof activeAt !== 'number') return null
  return { activeAt, idleLimitMs: typeof idleLimitMs === 'number' ? idleLimitMs : null }
}

export interface IdleHost {
  now(): number
  /** Runs a function after a delay. Returns a function that cancels it. */
  after(ms: number, run: () => void): () => void
  /** Reports to the server that the user is active. Returns null if that failed. */
  postActive(): Promise<IdleSession | null>
  /**
   * Requests the time of the user's last activity from the server. Returns null if the session has no time limit, and
   * "unknown" if the server can't be reached.
   */
  fetchSession(): Promise<IdleSession | null | 'unknown'>
  endSession(): Promise<unknown>
  signOut(): void
  notify(notice: IdleNotice): void
}

const logOutTimeOf = ({ activeAt, idleLimitMs }: IdleSession): number =>
  activeAt + (idleLimitMs ?? Number.POSITIVE_INFINITY)

/**
 * Logs users out when they have been inactive for longer than their organisation allows. Warns them one minute before.
 */
export class IdleTimer {
  #session: IdleSession | null = null
  #isRunning = false
  #cancel = () => {}
  /** Cancels the next report to the server that the user is active. */
  #cancelReport: (() => void) | null = null
  #reportedAt = Number.NEGATIVE_INFINITY
  #hasInput = false
  #pendingReport: Promise<boolean> | null = null
  #announcedLogOutAt: number | null = null
  #hasCheckedOtherDevices = false
  /**
   * Incremented by `start` and `stop`. Responses to requests that were sent earlier can then be recognised and ignored.
   */
  #generation = 0

  constructor(private readonly host: IdleHost) {}

  start(session: IdleSession | null): void {
    this.#generation++
    this.#isRunning = true
    this.#session = session
    this.#hasInput = false
    this.#pendingReport = null
    this.#withdrawWarning()
    this.#schedule()
  }

  stop(): void {
    this.#generation++
    this.#isRunning = false
    this.#session = null
    this.#pendingReport = null
    this.#announcedLogOutAt = null
    this.#cancel()
    this.#cancelReport?.()
    this.#cancelReport = null
  }

  /** Called when the user has used the pointer or pressed a key. */
  handleUserInput(): void {
    if (!this.#isRunning) return
    this.#hasInput = true
    const wait = this.#reportedAt + ACTIVITY_REPORT_INTERVAL_MS - this.host.now()
    if (this.#announcedLogOutAt !== null || wait <= 0) return void this.#post()
    // report as soon as the minute is over. The server counts inactivity from the time of the report, so a late report
    // would delay the log-out
    this.#cancelReport ??= this.host.after(wait, () => {
      this.#cancelReport = null
      if (this.#isRunning && this.#hasInput) void this.#post()
    })
  }

  async staySignedIn(): Promise<void> {
    if (!this.#isRunning) return
    this.#hasInput = true
    await this.#post()
  }

  /** Reschedules the log-out after the device was asleep, because timers don't run during sleep. */
  rescheduleAfterSleep(): void {
    if (this.#isRunning) this.#schedule()
  }

  #withdrawWarning(): void {
    if (this.#announcedLogOutAt === null) return
    this.#announcedLogOutAt = null
    this.host.notify({ state: 'cleared' })
  }

  #post(): Promise<boolean> {
    this.#pendingReport ??= this.#reportActivity().finally(() => {
      this.#pendingReport = null
    })
    return this.#pendingReport
  }

  async #reportActivity(): Promise<boolean> {
    const generation = this.#generation
    this.#reportedAt = this.host.now()
    this.#hasInput = false
    const session = await this.host.postActive().catch(() => null)
    if (generation !== this.#generation) return false
    if (!session) {
      this.#hasInput = true
      return false
    }
    this.#session = session
    this.#withdrawWarning()
    this.#schedule()
    return true
  }

  #schedule(): void {
    this.#cancel()
    const session = this.#session
    if (!this.#isRunning || session?.idleLimitMs == null) return
    if (this.#announcedLogOutAt !== null) {
      if (this.#hasCheckedOtherDevices) this.#at(this.#announcedLogOutAt, () => this.#logOutIfStillIdle())
      else this.#at(this.#announcedLogOutAt - LAST_CHECK_MS, () => this.#checkOtherDevices())
    } else this.#at(logOutTimeOf(session) - IDLE_WARNING_MS, () => this.#warnIfStillIdle())
  }

  #at(time: number, run: () => Promise<void>): void {
    const wait = Math.max(0, time - this.host.now())
    const isFar = wait > MAX_DELAY
    this.#cancel = this.host.after(isFar ? MAX_DELAY : wait, () => {
      if (isFar) this.#schedule()
      else void run()
    })
  }

  /**
   * Reports the user's activity to the server. If that fails, returns false and checks again after
   * `ACTIVITY_REPORT_INTERVAL_MS`.
   */
  async #reportActivityOrRetry(): Promise<boolean> {
    const generation = this.#generation
    if (await this.#post()) return true
    if (generation === this.#generation) {
      this.#cancel()
      this.#cancel = this.host.after(ACTIVITY_REPORT_INTERVAL_MS, () => void this.#warnIfStillIdle())
    }
    return false
  }

  async #warnIfStillIdle(): Promise<void> {
    const held = this.#session
    if (held?.idleLimitMs == null) return
    if (this.#hasInput) return void (await this.#reportActivityOrRetry())
    const generation = this.#generation
    const fetched = await this.host.fetchSession().catch(() => 'unknown' as const)
    if (generation !== this.#generation || this.#announcedLogOutAt !== null) return
    if (this.#hasInput) return this.#warnIfStillIdle()
    const session = fetched === 'unknown' ? held : fetched
    this.#session = session
    if (session?.idleLimitMs == null) return
    const deadline = logOutTimeOf(session)
    // the user was active on another device, so no warning is needed yet
    if (deadline !== logOutTimeOf(held) && deadline - IDLE_WARNING_MS > this.host.now())
      return this.#schedule()
    this.#announcedLogOutAt = deadline
    this.#hasCheckedOtherDevices = false
    if (deadline <= this.host.now()) return this.#logOutIfStillIdle()
    this.host.notify({ state: 'warning', logoutAt: deadline })
    this.#schedule()
  }

  async #checkOtherDevices(): Promise<void> {
    const generation = this.#generation
    this.#hasCheckedOtherDevices = true
    const session = await this.host.fetchSession().catch(() => 'unknown' as const)
    if (generation !== this.#generation || this.#announcedLogOutAt === null) return
    if (session !== 'unknown' && (session === null || logOutTimeOf(session) > this.#announcedLogOutAt)) {
      this.#session = session
      this.#withdrawWarning()
    }
    this.#schedule()
  }

  async #logOutIfStillIdle(): Promise<void> {
    if (this.#hasInput) {
      if (!(await this.#reportActivityOrRetry())) this.#withdrawWarning()
      return
    }
    this.#announcedLogOutAt = null
    this.#isRunning = false
    this.#cancel()
    const generation = this.#generation
    await this.host.endSession().catch(() => {})
    if (generation !== this.#generation) return
    this.host.signOut()
    this.host.notify({ state: 'logged-out' })
  }
}
