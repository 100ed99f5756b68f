import type { CardAnswer } from '../../../../shared/agents/chats.ts'

/** The cards in chats for which the manager is waiting for the user's answer. */
export class OpenCards {
  readonly #waiting = new Map<string, { turn: string; resolve(answer: CardAnswer): void }>()

  /** Resolves with the user's answer. `turn` is the response that asks; when it ends, the card is cancelled. */
  waitForAnswer(cardId: string, turn: string): Promise<CardAnswer> {
    return new Promise((resolve) => this.#waiting.set(cardId, { turn, resolve }))
  }

  isOpen = (cardId: string): boolean => this.#waiting.has(cardId)
  openCardsOf = (turn: string): string[] =>
    [...this.#waiting].flatMap(([id, wait]) => (wait.turn === turn ? [id] : []))

  resolveCard(cardId: string, answer: CardAnswer): void {
    const wait = this.#waiting.get(cardId)
    this.#waiting.delete(cardId)
    wait?.resolve(answer)
  }
}
