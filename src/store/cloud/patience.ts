import { HEARTBEAT_REPLY, HEARTBEAT_TEXT, ROOM_TIMES } from '../../shared/cloud/room.ts'
import type { Socket, Time } from './link-host.ts'

const MB = 1_000_000
/** Bytes under way behind which a question gets through at once, also on a slow line. */
const FEW = 64_000
/** ms in which the next connection hears from the room if only the last one was dead. */
const PROMPT = 2500
/** So many ms a service counts as busy after it kept the next connection waiting, too. */
const BUSY = 600_000

/** Knows when a connection that looks open is none any more. */
export class Patience {
  /** By change, the oldest first: when it has to be back. */
  #deadlines = new Map<number, number>()
  /** Bytes under way. */
  #unechoed = 0
  #heardAt = 0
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
    if (data === HEARTBEAT_REPLY) this.#answered = true
    if (data === '' || this.#leftAt === null) return
    if (this.#heardAt - this.#leftAt > PROMPT)
      this.#busy = { times: this.#busyTimes() + 1, at: this.#heardAt }
    this.#leftAt = null
  }

  /**
   * `longest`: so long the room may be silent, whether it answers beats or not. Else one that never answered any isn't
   * silent: it is of another kind.
   */
  beat(send: (text: string) => void, longest?: number): void {
    this.#cancelBeat()
    this.#cancelBeat = this.time.after(ROOM_TIMES.heartbeat, () => {
      const most = longest ?? (this.#answered ? ROOM_TIMES.deadAfter : Number.POSITIVE_INFINITY)
      if (this.time.now() - this.#heardAt > most) return this.giveUp('no pong')
      send(HEARTBEAT_TEXT)
      this.beat(send, longest)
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
        if (received() === before && this.#answered && this.#unechoed < FEW) run()
        else this.#ask(room)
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
      if (first > this.time.now()) this.#watch()
      else this.giveUp('no ack')
    })
  }
}
