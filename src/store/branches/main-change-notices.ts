/*
 * Throttles messages per branch through one shared map entry: `scheduleNotice` sends or arms a
 * single timer, whose callback reads the newest number from that entry, and cancelling drops the
 * entry with its timer.
 */
import type { Timers } from '../files/file-store.ts'

const THROTTLE_MS = 1000

interface Notice {
  sentAt: number
  seq: number
  timer: unknown
}

/**
 * Notifies branches when their main file has changed: at once, then at most once per second with the latest change
 * number.
 */
export class MainChangeNotices {
  readonly #notices = new Map<string, Notice>()

  constructor(
    private readonly host: Timers & { now(): number },
    private readonly send: (branchFileKey: string, mainHeadSeq: number) => void,
  ) {}

  scheduleNotice(branchFileKey: string, seq: number) {
    const { host } = this
    const notice = this.#notices.get(branchFileKey) ?? { sentAt: Number.NEGATIVE_INFINITY, seq, timer: null }
    this.#notices.set(branchFileKey, notice)
    notice.seq = seq
    if (notice.timer !== null) return
    const send = () => {
      notice.timer = null
      notice.sentAt = host.now()
      this.send(branchFileKey, notice.seq)
    }
    // After a send at 5000, a call at 5300 waits 700 ms. The first call gets minus infinity and
    // sends at once, as does the first one after a cancel.
    const wait = notice.sentAt + THROTTLE_MS - host.now()
    if (wait <= 0) send()
    else notice.timer = host.setTimeout(send, wait)
  }

  cancelNotice(branchFileKey: string) {
    const timer = this.#notices.get(branchFileKey)?.timer ?? null
    if (timer !== null) this.host.clearTimeout(timer)
    this.#notices.delete(branchFileKey)
  }

  close() {
    for (const key of [...this.#notices.keys()]) this.cancelNotice(key)
  }
}
