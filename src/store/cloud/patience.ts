import { HEARTBEAT_REPLY, HEARTBEAT_TEXT, ROOM_TIMES } from '../../shared/cloud/room.ts'
import type { Socket, Time } from './link-host.ts'

const MB = 1_000_000
/** Bytes under way behind which a question gets through at once, also on a slow line. */
const FEW = 64_000
/** ms in which the next connection hears from the room if only the last one was dead. */
const PROMPT = 2500
/** So many ms a service counts as busy after it kept the next connection waiting, too. */
const BUSY = 600_000
/** ms until a late change is looked for again while this program still reads what came before it. */
const BEHIND = 1000

/** Knows when a connection that looks open is none any more. */
export class Patience {
  /** By change, the oldest first: when it has to be back. */
  #deadlines = new Map<number, number>()
  /** Bytes under way. */
  #unechoed = 0
  #heardAt = 0
  /** Number of messages so far. */
  #heard = 0
  #answered = false
  /** When a connection was left because a question had no answer. */
  #leftAt: number | null = null
  /** How often in a row that was the service's doing. */
  #busy = { times: 0, at: Number.NEGATIVE_INFINITY }
  #isAsking = false
  #cancelAsk = () => {}
  #cancelWatch = () => {}
  #cancelBeat = () => {}

  constructor(
    private readonly time: Time,
    private readonly giveUp: (reason: 'no ack' | 'no pong') => void,
    /** Whether received messages still wait to be read. */
    private readonly isBehind: () => boolean = () => false,
  ) {}

  /** For a new connection. */
  stop(): void {
    this.#cancelWatch()
    this.#cancelBeat()
    this.#stopAsking()
    this.#deadlines.clear()
    this.#unechoed = 0
    this.#answered = false
  }

  heard(data: string | Uint8Array): void {
    this.#heardAt = this.time.now()
    this.#heard++
    if (data === HEARTBEAT_REPLY) this.#answered = true
    if (data === '' || this.#leftAt === null) return
    if (this.#heardAt - this.#leftAt > PROMPT)
      this.#busy = { times: this.#busyTimes() + 1, at: this.#heardAt }
    this.#leftAt = null
  }

  /**
   * Calls `run` if nothing is heard before the next turn. While a page is busy, messages pile up in the browser's queue, so
   * a timer may run before they are passed on. Returns what cancels it.
   */
  #afterQueue(run: () => void, goOn: () => void): () => void {
    const before = this.#heard
    return this.time.after(0, () => (this.#heard === before ? run() : goOn()))
  }

  /**
   * `longest`: so long the room may be silent, whether it answers beats or not. Else one that never answered any isn't
   * silent: it is of another kind.
   */
  beat(send: (text: string) => void, longest?: number): void {
    this.#cancelBeat()
    this.#cancelBeat = this.time.after(ROOM_TIMES.heartbeat, () => {
      const most = longest ?? (this.#answered ? ROOM_TIMES.deadAfter : Number.POSITIVE_INFINITY)
      const goOn = () => {
        send(HEARTBEAT_TEXT)
        this.beat(send, longest)
      }
      if (this.time.now() - this.#heardAt <= most) goOn()
      else this.#cancelBeat = this.#afterQueue(() => this.giveUp('no pong'), goOn)
    })
  }

  sent(seq: number, bytes: number, room: Socket): void {
    this.#unechoed += bytes
    // what is ahead of it has to get through first
    const patience = ROOM_TIMES.ack + ROOM_TIMES.ackPerMb * Math.floor(this.#unechoed / MB)
    this.#deadlines.set(seq, this.time.now() + patience)
    if (this.#deadlines.size === 1) this.#watch()
    if (this.#isAsking) return
    // whether it answers at all has to be known before its silence means anything
    if (!this.#answered) room.send(HEARTBEAT_TEXT)
    this.#ask(room)
  }

  /**
   * A line that died says nothing of it, and one that lives answers a question at once, however long a change takes. A
   * busy service isn't left again and again: it gets twice as long each time.
   */
  #ask(room: Socket): void {
    this.#isAsking = true
    const whenSilent = (ms: number, run: () => void) => {
      const received = () => `${this.#heardAt} ${room.received?.()}`
      const before = received()
      this.#cancelAsk = this.time.after(ms, () => {
        const goOn = () => this.#ask(room)
        if (received() === before && this.#answered && this.#unechoed < FEW)
          this.#cancelAsk = this.#afterQueue(run, goOn)
        else goOn()
      })
    }
    whenSilent(ROOM_TIMES.ask, () => {
      room.send(HEARTBEAT_TEXT)
      whenSilent(ROOM_TIMES.answer * 2 ** this.#busyTimes(), () => {
        this.#leftAt = this.time.now()
        this.giveUp('no pong')
      })
    })
  }

  #busyTimes = () => (this.time.now() - this.#busy.at < BUSY ? this.#busy.times : 0)

  #stopAsking(): void {
    this.#cancelAsk()
    this.#isAsking = false
  }

  echoed(seq: number, bytes: number, isWhole: boolean): void {
    this.#unechoed = Math.max(0, this.#unechoed - bytes)
    if (isWhole && this.#deadlines.delete(seq)) this.#watch()
    if (this.#deadlines.size === 0) this.#stopAsking()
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
        if (seq !== undefined) this.#deadlines.set(seq, this.time.now() + BEHIND)
        this.#watch()
      }
      // the change may be among what wasn't read yet
      const check = () => (this.isBehind() ? wait() : this.giveUp('no ack'))
      this.#cancelWatch = this.#afterQueue(check, wait)
    })
  }
}
