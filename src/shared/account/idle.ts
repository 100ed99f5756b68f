import type { IdleNotice } from './state.ts'

/** ms before the log-out in which the person is warned. */
const IDLE_WARNING_MS = 60_000
/** ms between two words to the server that somebody is there, and until a failed one is tried again. */
export const ACTIVE_POST_MS = 60_000
/** ms before the end in which the server is asked once more: another tab or device may be in use. */
const LAST_LOOK_MS = 3_000
/** The longest wait that one timer takes, in ms. */
const MAX_DELAY = 2 ** 31 - 1

/** What the server knows of a session: when somebody was last there, and how long it lasts without; null for ever. */
export interface IdleSession {
  activeAt: number
  idleLimitMs: number | null
}

/** Null for what tells of no session. */
export function idleSession(value: unknown): IdleSession | null {
  const { activeAt, idleLimitMs } = (value ?? {}) as Record<string, unknown>
  if (typeof activeAt !== 'number') return null
  return { activeAt, idleLimitMs: typeof idleLimitMs === 'number' ? idleLimitMs : null }
}

export interface IdleHost {
  now(): number
  /** Answers what calls it off. */
  after(ms: number, run: () => void): () => void
  /** Null when the server didn't take it. */
  postActive(): Promise<IdleSession | null>
  /** Null for a session without a limit, "unknown" when the server couldn't be asked. */
  fetchSession(): Promise<IdleSession | null | 'unknown'>
  endSession(): Promise<unknown>
  signOut(): void
  notify(notice: IdleNotice): void
}

const deadlineOf = ({ activeAt, idleLimitMs }: IdleSession): number =>
  activeAt + (idleLimitMs ?? Number.POSITIVE_INFINITY)

/** Logs somebody out who was away for longer than their organisation allows, with a warning a minute before. */
export class IdleTimer {
  #session: IdleSession | null = null
  #isRunning = false
  #cancel = () => {}
  /** Calls off the report of what was done soon after the last one. */
  #cancelReport: (() => void) | null = null
  #postedAt = Number.NEGATIVE_INFINITY
  #hasInput = false
  #posting: Promise<boolean> | null = null
  #warnedOf: number | null = null
  #hasLooked = false
  /** Grows with each start and end: later answers to earlier questions count for nothing. */
  #generation = 0

  constructor(private readonly host: IdleHost) {}

  start(session: IdleSession | null): void {
    this.#generation++
    this.#isRunning = true
    this.#session = session
    this.#hasInput = false
    this.#posting = null
    this.#clear()
    this.#schedule()
  }

  stop(): void {
    this.#generation++
    this.#isRunning = false
    this.#session = null
    this.#posting = null
    this.#warnedOf = null
    this.#cancel()
    this.#cancelReport?.()
    this.#cancelReport = null
  }

  /** Somebody used the mouse or a key. */
  input(): void {
    if (!this.#isRunning) return
    this.#hasInput = true
    const wait = this.#postedAt + ACTIVE_POST_MS - this.host.now()
    if (this.#warnedOf !== null || wait <= 0) return void this.#post()
    // told when the minute is over, not when the warning is due: the time would count from then
    this.#cancelReport ??= this.host.after(wait, () => {
      this.#cancelReport = null
      if (this.#isRunning && this.#hasInput) void this.#post()
    })
  }

  async stay(): Promise<void> {
    if (!this.#isRunning) return
    this.#hasInput = true
    await this.#post()
  }

  /** The computer slept: timers stood still meanwhile. */
  resume(): void {
    if (this.#isRunning) this.#schedule()
  }

  #clear(): void {
    if (this.#warnedOf === null) return
    this.#warnedOf = null
    this.host.notify({ state: 'cleared' })
  }

  #post(): Promise<boolean> {
    this.#posting ??= this.#postNow().finally(() => {
      this.#posting = null
    })
    return this.#posting
  }

  async #postNow(): Promise<boolean> {
    const generation = this.#generation
    this.#postedAt = this.host.now()
    this.#hasInput = false
    const session = await this.host.postActive().catch(() => null)
    if (generation !== this.#generation) return false
    if (!session) {
      this.#hasInput = true
      return false
    }
    this.#session = session
    this.#clear()
    this.#schedule()
    return true
  }

  #schedule(): void {
    this.#cancel()
    const session = this.#session
    if (!this.#isRunning || session?.idleLimitMs == null) return
    if (this.#warnedOf !== null) {
      if (this.#hasLooked) this.#at(this.#warnedOf, () => this.#deadline())
      else this.#at(this.#warnedOf - LAST_LOOK_MS, () => this.#lastLook())
    } else this.#at(deadlineOf(session) - IDLE_WARNING_MS, () => this.#warningTime())
  }

  #at(time: number, run: () => Promise<void>): void {
    const wait = Math.max(0, time - this.host.now())
    const isFar = wait > MAX_DELAY
    this.#cancel = this.host.after(isFar ? MAX_DELAY : wait, () => {
      if (isFar) this.#schedule()
      else void run()
    })
  }

  /** Posts what was done here. False when the server didn't hear of it: then it is asked again a little later. */
  async #reported(): Promise<boolean> {
    const generation = this.#generation
    if (await this.#post()) return true
    if (generation === this.#generation) {
      this.#cancel()
      this.#cancel = this.host.after(ACTIVE_POST_MS, () => void this.#warningTime())
    }
    return false
  }

  async #warningTime(): Promise<void> {
    const held = this.#session
    if (held?.idleLimitMs == null) return
    if (this.#hasInput) return void (await this.#reported())
    const generation = this.#generation
    const fetched = await this.host.fetchSession().catch(() => 'unknown' as const)
    if (generation !== this.#generation || this.#warnedOf !== null) return
    if (this.#hasInput) return this.#warningTime()
    const session = fetched === 'unknown' ? held : fetched
    this.#session = session
    if (session?.idleLimitMs == null) return
    const deadline = deadlineOf(session)
    // somebody was there on another device
    if (deadline !== deadlineOf(held) && deadline - IDLE_WARNING_MS > this.host.now()) return this.#schedule()
    this.#warnedOf = deadline
    this.#hasLooked = false
    if (deadline <= this.host.now()) return this.#deadline()
    this.host.notify({ state: 'warning', logoutAt: deadline })
    this.#schedule()
  }

  async #lastLook(): Promise<void> {
    const generation = this.#generation
    this.#hasLooked = true
    const session = await this.host.fetchSession().catch(() => 'unknown' as const)
    if (generation !== this.#generation || this.#warnedOf === null) return
    if (session !== 'unknown' && (session === null || deadlineOf(session) > this.#warnedOf)) {
      this.#session = session
      this.#clear()
    }
    this.#schedule()
  }

  async #deadline(): Promise<void> {
    if (this.#hasInput) {
      if (!(await this.#reported())) this.#clear()
      return
    }
    this.#warnedOf = null
    this.#isRunning = false
    this.#cancel()
    const generation = this.#generation
    await this.host.endSession().catch(() => {})
    if (generation !== this.#generation) return
    this.host.signOut()
    this.host.notify({ state: 'logged-out' })
  }
}
