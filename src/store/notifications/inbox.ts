import type { Socket, SocketEvents, Time } from '../cloud/link-host.ts'

export interface InboxHost {
  time: Time
  /** Where the account's inbox is; null while nobody is signed in, and for guests. It holds secrets: never log it. */
  address(): string | null
  connect(address: string, events: SocketEvents): Socket
  /** ms between two signs of life; 0 sends none. */
  keepAlive?: number
  /** ms before a try; the first after a break is number 1. */
  delay?(attempt: number): number
}

export interface InboxEvents {
  /** What came while it was closed is unknown. */
  open(): void
  message(message: Record<string, unknown>): void
}

const KEEP_ALIVE_MS = 60_000
const LONGEST_WAIT_MS = 60_000
const CLOSING = 1000
const waitBefore = (attempt: number) => Math.min(LONGEST_WAIT_MS, 1000 * 2 ** Math.min(attempt, 6))

/** The one socket on which the server tells an account what is new. It comes back by itself after a break. */
export class Inbox {
  #socket: { at: Socket | null } | null = null
  #isOpen = false
  #attempt = 0
  #cancelRetry: (() => void) | null = null
  #cancelPing: (() => void) | null = null
  /** Since the last "ping". */
  #heard = false

  constructor(
    private readonly host: InboxHost,
    private readonly events: InboxEvents,
  ) {}

  /** For whoever is signed in now. */
  restart(): void {
    this.stop()
    this.#connect()
  }

  /** The network is back: the next try needn't wait. */
  hurry(): void {
    if (this.#cancelRetry) this.restart()
  }

  /** The network is another one: one that looks open is only where the last one is still there, too. */
  renew(isLost: boolean): void {
    if (isLost || !this.#isOpen) this.restart()
  }

  stop(): void {
    this.#cancelRetry?.()
    this.#cancelRetry = null
    this.#attempt = 0
    const open = this.#forget()
    open?.close(CLOSING, 'closing')
  }

  #forget(): Socket | null {
    this.#cancelPing?.()
    this.#cancelPing = null
    this.#isOpen = false
    const old = this.#socket
    this.#socket = null
    return old?.at ?? null
  }

  #connect(): void {
    const address = this.host.address()
    if (address === null) return
    // events of a socket that was replaced change nothing
    const own: { at: Socket | null } = { at: null }
    const ifCurrent =
      <A extends unknown[]>(run: (...args: A) => void) =>
      (...args: A) => {
        if (this.#socket === own) run(...args)
      }
    this.#socket = own
    try {
      own.at = this.host.connect(address, {
        open: ifCurrent(() => {
          this.#isOpen = true
          this.#attempt = 0
          this.#heard = true
          this.#ping()
          this.events.open()
        }),
        message: ifCurrent((data) => {
          this.#heard = true
          const message = typeof data === 'string' ? parsed(data) : null
          if (message) this.events.message(message)
        }),
        close: ifCurrent(() => {
          this.#forget()
          this.#retry()
        }),
      })
    } catch {
      this.#forget()
      this.#retry()
    }
  }

  #ping(): void {
    const every = this.host.keepAlive ?? KEEP_ALIVE_MS
    if (every <= 0) return
    this.#cancelPing = this.host.time.after(every, () => {
      // after sleep a connection may look open for a quarter of an hour
      if (!this.#heard) {
        this.#forget()?.close(CLOSING, 'closing')
        return this.#retry()
      }
      this.#heard = false
      this.#socket?.at?.send('ping')
      this.#ping()
    })
  }

  #retry(): void {
    if (this.host.address() === null) return
    this.#attempt++
    const wait = (this.host.delay ?? waitBefore)(this.#attempt)
    this.#cancelRetry?.()
    this.#cancelRetry = this.host.time.after(wait, () => {
      this.#cancelRetry = null
      this.#connect()
    })
  }
}

/** Null for "pong" and whatever else is no object. */
function parsed(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text)
    return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : null
  } catch {
    return null
  }
}
