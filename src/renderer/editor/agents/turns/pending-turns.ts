import type { AgentEvent, TurnEvent } from '../../../../shared/agents/turns.ts'

/**
 * Responses that the page has requested from the main process but whose ids it doesn't know yet. Their first events are
 * kept until then.
 */
export class PendingTurns {
  readonly #pendingStarts = new Set<Promise<void>>()
  readonly #earlyEvents = new Map<string, AgentEvent[]>()

  /** Runs `requestTurn`, which requests an agent's response from the main process and stores the id of the response. */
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

  /** Keeps an event of a response that the page doesn't know yet. */
  keepEvent({ turnId, event }: TurnEvent): void {
    if (this.#pendingStarts.size > 0)
      this.#earlyEvents.set(turnId, [...(this.#earlyEvents.get(turnId) ?? []), event])
  }
  takeEarlyEvents(turnId: string): readonly AgentEvent[] {
    const early = this.#earlyEvents.get(turnId) ?? []
    this.#earlyEvents.delete(turnId)
    return early
  }

  /** Resolves when the page knows a response, or when no requests are pending anymore. */
  async waitUntilKnown(isKnown: () => boolean): Promise<void> {
    while (!isKnown() && this.#pendingStarts.size > 0) await Promise.race(this.#pendingStarts)
  }
}
