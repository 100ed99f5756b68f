import type { Socket, SocketEvents, TimeSource } from '../cloud/link-host.ts'

/** The functions and settings that an `Inbox` needs to connect to the service. */
export interface InboxHost {
  time: TimeSource
  /**
   * Returns the URL of the account's inbox, or null for guests and if no user is signed in. The URL contains a secret,
   * so it must never be logged.
   */
  address(): string | null
  connect(address: string, events: SocketEvents): Socket
  /** Time between two messages that check the connection, in ms. With 0, none are sent. */
  keepAlive?: number
  /**
   * Returns how long to wait before an attempt to connect, in ms. The first attempt after a failure has the number 1.
   */
  delay?(attempt: number): number
}

export interface InboxEvents {
  /** Called when a connection was established. Messages from before may have been missed. */
  open(): void
  message(message: Record<string, unknown>): void
}

/** Default for `keepAlive`. */
const PING_INTERVAL_MS = 60_000
/** Longest pause between two attempts to connect, in ms. */
const MAX_RECONNECT_DELAY_MS = 60_000
const CLOSE_CODE = 1000
const reconnectDelay = (attempt: number) => Math.min(MAX_RECONNECT_DELAY_MS, 1000 * 2 ** Math.min(attempt, 6))

/**
 * The connection through which the cloud service sends notifications to the signed-in account. It reconnects
 * automatically.
 */
export class Inbox {
  #socket: { at: Socket | null } | null = null
  #isOpen = false
  #attempt = 0
  #cancelRetry: (() => void) | null = null
  #cancelPing: (() => void) | null = null
  /** Whether anything was received since the last "ping". */
  #heard = false

  constructor(
    private readonly host: InboxHost,
    private readonly events: InboxEvents,
  ) {}

  /** Closes the current connection and connects again, with the account that is signed in now. */
  reconnect(): void {
    this.stop()
    this.#connect()
  }

  /**
   * Called when the device is online again. If the inbox is waiting for its next attempt to connect, tries immediately.
   */
  retryNow(): void {
    if (this.#cancelRetry) this.reconnect()
  }

  /**
   * Called when the device's network has changed. Reconnects if the previous network is gone (`isOldNetworkGone`),
   * because a connection over it may look open but isn't.
   */
  handleNetworkChange(isOldNetworkGone: boolean): void {
    if (isOldNetworkGone || !this.#isOpen) this.reconnect()
  }

  stop(): void {
    this.#cancelRetry?.()
    this.#cancelRetry = null
    this.#attempt = 0
    const open = this.#dropSocket()
    open?.close(CLOSE_CODE, 'closing')
  }

  #dropSocket(): Socket | null {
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
    // Ignore events of a socket that was replaced.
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
          this.#schedulePing()
          this.events.open()
        }),
        message: ifCurrent((data) => {
          this.#heard = true
          const message = typeof data === 'string' ? parseMessage(data) : null
          if (message) this.events.message(message)
        }),
        close: ifCurrent(() => {
          this.#dropSocket()
          this.#scheduleRetry()
        }),
      })
    } catch {
      this.#dropSocket()
      this.#scheduleRetry()
    }
  }

  #schedulePing(): void {
    const every = this.host.keepAlive ?? PING_INTERVAL_MS
    if (every <= 0) return
    this.#cancelPing = this.host.time.after(every, () => {
      // Nothing was received since the last ping, so reconnect. After the device was asleep, a broken connection may
      // look open for 15 minutes.
      if (!this.#heard) {
        this.#dropSocket()?.close(CLOSE_CODE, 'closing')
        return this.#scheduleRetry()
      }
      this.#heard = false
      this.#socket?.at?.send('ping')
      this.#schedulePing()
    })
  }

  #scheduleRetry(): void {
    if (this.host.address() === null) return
    this.#attempt++
    const wait = (this.host.delay ?? reconnectDelay)(this.#attempt)
    this.#cancelRetry?.()
    this.#cancelRetry = this.host.time.after(wait, () => {
      this.#cancelRetry = null
      this.#connect()
    })
  }
}

/** Parses a message. Returns null for "pong" and everything else that isn't a JSON object. */
function parseMessage(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text)
    return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : null
  } catch {
    return null
  }
}
