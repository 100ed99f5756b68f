import type { AgentEvent, TurnEvent } from '../../../../shared/agents/turns.ts'

/**
 * Responses of agents that the page has requested but whose ids it doesn't know yet. Events that arrive before the id
 * are kept until then.
 */
export class PendingTurns {
  readonly #pendingStarts = new Set<Promise<void>>()
  readonly #earlyEvents = new Map<string, AgentEvent[]>()

  /**
   * Runs `requestTurn`, which requests a response from the main process and stores its id. Until it has finished,
   * events of unknown responses are kept.
   */
  async run(requestTurn: () => Promise<void>): Promise<void> {
    let over = () => {}
    const starting = new Promise<void>((resolve) => {
      over = resolve
    })
    this.#pendingStarts.add(starting)
    try {
      await requestTurn()
    } finally {
      this.#pendingStarts.delete(starting)
      over()
      if (this.#pendingStarts.size === 0) this.#earlyEvents.clear()
    }
  }

  /** Keeps an event of an unknown response, if one has been requested and its id hasn't arrived yet. */
  keepEvent({ turnId, event }: TurnEvent): void {
    if (this.#pendingStarts.size > 0)
      this.#earlyEvents.set(turnId, [...(this.#earlyEvents.get(turnId) ?? []), event])
  }
  takeEarlyEvents(turnId: string): readonly AgentEvent[] {
    const early = this.#earlyEvents.get(turnId) ?? []
    this.#earlyEvents.delete(turnId)
    return early
  }

  /** Resolves when `isKnown` returns true, or when the page isn't waiting for the id of any response anymore. */
  async waitUntilKnown(isKnown: () => boolean): Promise<void> {
    while (!isKnown() && this.#pendingStarts.size > 0) await Promise.race(this.#pendingStarts)
  }
}
