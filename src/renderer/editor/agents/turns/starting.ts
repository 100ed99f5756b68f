import type { AgentEvent, TurnEvent } from '../../../../shared/agents/turns.ts'

/** Turns that main was asked for and whose number nobody knows yet: what they tell meanwhile waits. */
export class StartingTurns {
  readonly #starting = new Set<Promise<void>>()
  readonly #early = new Map<string, AgentEvent[]>()

  /** `start` asks main and notes whose the turn is. */
  async run(start: () => Promise<void>): Promise<void> {
    let over = () => {}
    const starting = new Promise<void>((resolve) => {
      over = resolve
    })
    this.#starting.add(starting)
    try {
      await start()
    } finally {
      this.#starting.delete(starting)
      over()
      if (this.#starting.size === 0) this.#early.clear()
    }
  }

  /** Keeps what nobody can be told yet. */
  keep({ turnId, event }: TurnEvent): void {
    if (this.#starting.size > 0) this.#early.set(turnId, [...(this.#early.get(turnId) ?? []), event])
  }
  take(turnId: string): readonly AgentEvent[] {
    const early = this.#early.get(turnId) ?? []
    this.#early.delete(turnId)
    return early
  }

  /** Resolves when a turn is known, or will never be. */
  async until(isKnown: () => boolean): Promise<void> {
    while (!isKnown() && this.#starting.size > 0) await Promise.race(this.#starting)
  }
}
