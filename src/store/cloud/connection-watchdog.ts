import { HEARTBEAT_REPLY, HEARTBEAT_TEXT, ROOM_TIMES } from '../../shared/cloud/room.ts'
import type { Socket, TimeSource } from './link-host.ts'

const MB = 1_000_000
/**
 * If at least this many bytes await acknowledgement, a missing reply to a heartbeat doesn't mean that the connection is
 * dead. On a slow connection, the heartbeat may still be waiting behind them.
 */
const SMALL_BACKLOG_BYTES = 64_000
/**
 * If the next connection receives its first message within this time, in ms, only the old connection was dead.
 * Otherwise the service is busy.
 */
const PROMPT_RESPONSE = 2500
/** How long a service counts as busy after that was noticed, in ms. */
const BUSY_DURATION = 600_000
/**
 * If received messages are still being processed when a change should be acknowledged, the check is repeated after this
 * many ms.
 */
const RECHECK_DELAY = 1000

/** Detects when a WebSocket connection is dead although it still looks open. */
export class ConnectionWatchdog {
  /** The time by which each sent change must be acknowledged. The keys are the changes' numbers, oldest first. */
  #deadlines = new Map<number, number>()
  /** Total size of the changes that aren't acknowledged yet, in bytes. */
  #unacknowledgedBytes = 0
  /** When the last message was received. */
  #lastReceivedAt = 0
  /** Number of messages received so far. */
  #heard = 0
  /** Whether the service has replied to a heartbeat on this connection. */
  #hasHeartbeatReply = false
  /**
   * When the last connection was given up because a heartbeat got no reply. Null once the next connection has received
   * a message.
   */
  #givenUpAt: number | null = null
  /** How many connections in a row were given up although the service was only busy, and when the last one was. */
  #busy = { times: 0, at: Number.NEGATIVE_INFINITY }
  #isAsking = false
  #cancelAsk = () => {}
  #cancelWatch = () => {}
  #cancelBeat = () => {}

  constructor(
    private readonly time: TimeSource,
    private readonly giveUp: (reason: 'no ack' | 'no pong') => void,
    /** Whether received messages are still waiting to be processed. */
    private readonly isBehind: () => boolean = () => false,
  ) {}

  /** Resets everything that concerns the current connection, because it has ended. */
  stop(): void {
    this.#cancelWatch()
    this.#cancelBeat()
    this.#stopProbing()
    this.#deadlines.clear()
    this.#unacknowledgedBytes = 0
    this.#hasHeartbeatReply = false
  }

  recordReceived(data: string | Uint8Array): void {
    this.#lastReceivedAt = this.time.now()
    this.#heard++
    if (data === HEARTBEAT_REPLY) this.#hasHeartbeatReply = true
    if (data === '' || this.#givenUpAt === null) return
    if (this.#lastReceivedAt - this.#givenUpAt > PROMPT_RESPONSE)
      this.#busy = { times: this.#busyTimes() + 1, at: this.#lastReceivedAt }
    this.#givenUpAt = null
  }

  /**
   * Calls `run` if no message arrives before the next turn of the event loop, and `goOn` otherwise. This is needed
   * because a timer may fire while received messages still wait in the queue of a busy page. Returns a function that
   * cancels the call.
   */
  #runIfStillSilent(run: () => void, goOn: () => void): () => void {
    const before = this.#heard
    return this.time.after(0, () => (this.#heard === before ? run() : goOn()))
  }

  /**
   * Sends heartbeats at regular intervals. Gives the connection up if nothing was received for `maxSilenceMs`. If that
   * isn't set, silence only counts once the service has replied to a heartbeat, because some versions of the service
   * never reply.
   */
  startHeartbeat(send: (text: string) => void, maxSilenceMs?: number): void {
    this.#cancelBeat()
    this.#cancelBeat = this.time.after(ROOM_TIMES.heartbeat, () => {
      const most = maxSilenceMs ?? (this.#hasHeartbeatReply ? ROOM_TIMES.deadAfter : Number.POSITIVE_INFINITY)
      const goOn = () => {
        send(HEARTBEAT_TEXT)
        this.startHeartbeat(send, maxSilenceMs)
      }
      if (this.time.now() - this.#lastReceivedAt <= most) goOn()
      else this.#cancelBeat = this.#runIfStillSilent(() => this.giveUp('no pong'), goOn)
    })
  }

  recordSent(seq: number, bytes: number, socket: Socket): void {
    this.#unacknowledgedBytes += bytes
    // all data sent earlier has to arrive first, so a large amount gets more time
    const patience = ROOM_TIMES.ack + ROOM_TIMES.ackPerMb * Math.floor(this.#unacknowledgedBytes / MB)
    this.#deadlines.set(seq, this.time.now() + patience)
    if (this.#deadlines.size === 1) this.#watch()
    if (this.#isAsking) return
    // send a heartbeat to find out whether the service replies to heartbeats at all; only then does its silence mean
    // anything
    if (!this.#hasHeartbeatReply) socket.send(HEARTBEAT_TEXT)
    this.#ask(socket)
  }

  /**
   * Checks the connection with heartbeats while a change isn't acknowledged. A dead connection doesn't report an error.
   * On a live one, the service replies to heartbeats at once, even if it needs long for the change. Each time a busy
   * service was mistaken for a dead connection, the next wait is twice as long.
   */
  #ask(room: Socket): void {
    this.#isAsking = true
    const whenSilent = (ms: number, run: () => void) => {
      const received = () => `${this.#lastReceivedAt} ${room.received?.()}`
      const before = received()
      this.#cancelAsk = this.time.after(ms, () => {
        const goOn = () => this.#ask(room)
        if (
          received() === before &&
          this.#hasHeartbeatReply &&
          this.#unacknowledgedBytes < SMALL_BACKLOG_BYTES
        )
          this.#cancelAsk = this.#runIfStillSilent(run, goOn)
        else goOn()
      })
    }
    whenSilent(ROOM_TIMES.ask, () => {
      room.send(HEARTBEAT_TEXT)
      whenSilent(ROOM_TIMES.answer * 2 ** this.#busyTimes(), () => {
        this.#givenUpAt = this.time.now()
        this.giveUp('no pong')
      })
    })
  }

  #busyTimes = () => (this.time.now() - this.#busy.at < BUSY_DURATION ? this.#busy.times : 0)

  #stopProbing(): void {
    this.#cancelAsk()
    this.#isAsking = false
  }

  recordAcknowledged(seq: number, bytes: number, isLastPart: boolean): void {
    this.#unacknowledgedBytes = Math.max(0, this.#unacknowledgedBytes - bytes)
    if (isLastPart && this.#deadlines.delete(seq)) this.#watch()
    if (this.#deadlines.size === 0) this.#stopProbing()
  }

  #watch(): void {
    this.#cancelWatch()
    const [deadline] = this.#deadlines.values()
    if (deadline === undefined) return
    this.#cancelWatch = this.time.after(Math.max(0, deadline - this.time.now()), () => {
      const [first = 0] = this.#deadlines.values()
      if (first > this.time.now()) return this.#watch()
      const wait = () => {
        const [seq] = this.#deadlines.keys()
        if (seq !== undefined) this.#deadlines.set(seq, this.time.now() + RECHECK_DELAY)
        this.#watch()
      }
      // the acknowledgement may be among the messages that aren't processed yet
      const check = () => (this.isBehind() ? wait() : this.giveUp('no ack'))
      this.#cancelWatch = this.#runIfStillSilent(check, wait)
    })
  }
}
