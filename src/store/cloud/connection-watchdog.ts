import { HEARTBEAT_REPLY, HEARTBEAT_TEXT, ROOM_TIMES } from '../../shared/cloud/room.ts'
import type { Socket, TimeSource } from './link-host.ts'

const MB = 1_000_000
/**
 * Silence only counts while fewer bytes than this wait for acknowledgement. Behind more, a heartbeat may take long on a
 * slow line.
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
  /** The time by which each sent change must be acknowledged, by the change's number, oldest first. */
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
   * Calls `run` unless a message arrives before the next turn of the event loop. In that case it calls `goOn`. While a
   * page is busy, messages wait in the browser's queue, so a timer may fire before they are delivered. Returns a
   * function that cancels the call.
   */
  #runIfStillSilent(run: () => void, goOn: () => void): () => void {
    const before = this.#heard
    return this.time.after(0, () => (this.#heard === before ? run() : goOn()))
  }

  /**
   * Sends heartbeats at regular intervals, and gives the connection up after a long silence. `maxSilenceMs` is the
   * accepted silence in ms. Without it, silence only counts if the service has replied to a heartbeat before, because
   * some versions never do.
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
    // find out whether the service replies to heartbeats at all, before its silence means anything
    if (!this.#hasHeartbeatReply) socket.send(HEARTBEAT_TEXT)
    this.#ask(socket)
  }

  /**
   * Sends heartbeats while a change isn't acknowledged. A dead connection doesn't report an error, but on a live one a
   * heartbeat is answered at once, however long the change takes. Each time a busy service was given up by mistake, the
   * next wait is twice as long.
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
