import { HEARTBEAT_REPLY, HEARTBEAT_TEXT, ROOM_TIMES } from '../../shared/cloud/room.ts'
import type { Time } from './link-host.ts'

const MB = 1_000_000

/** Knows when a connection that looks open is none any more. */
export class Patience {
  /** By change, the oldest first: when it has to be back. */
  #deadlines = new Map<number, number>()
  /** Bytes under way. */
  #unechoed = 0
  #heardAt = 0
  #answered = false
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
    this.#deadlines.clear()
    this.#unechoed = 0
    this.#answered = false
  }

  heard(data: string | Uint8Array): void {
    this.#heardAt = this.time.now()
    if (data === HEARTBEAT_REPLY) this.#answered = true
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

  sent(seq: number, bytes: number): void {
    this.#unechoed += bytes
    // what is ahead of it has to get through first
    const patience = ROOM_TIMES.ack + ROOM_TIMES.ackPerMb * Math.floor(this.#unechoed / MB)
    this.#deadlines.set(seq, this.time.now() + patience)
    if (this.#deadlines.size === 1) this.#watch()
  }

  echoed(seq: number, bytes: number, isWhole: boolean): void {
    this.#unechoed = Math.max(0, this.#unechoed - bytes)
    if (isWhole && this.#deadlines.delete(seq)) this.#watch()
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
