import type { CardAnswer } from '../../../../shared/agents/chats.ts'

/** Cards whose answer somebody waits for. */
export class CardWaits {
  readonly #waits = new Map<string, { turn: string; resolve(answer: CardAnswer): void }>()

  /** `turn`: when it ends, nobody waits any more. */
  wait(cardId: string, turn: string): Promise<CardAnswer> {
    return new Promise((resolve) => this.#waits.set(cardId, { turn, resolve }))
  }

  isOpen = (cardId: string): boolean => this.#waits.has(cardId)
  of = (turn: string): string[] => [...this.#waits].flatMap(([id, wait]) => (wait.turn === turn ? [id] : []))

  settle(cardId: string, answer: CardAnswer): void {
    const wait = this.#waits.get(cardId)
    this.#waits.delete(cardId)
    wait?.resolve(answer)
  }
}
