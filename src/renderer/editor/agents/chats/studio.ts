import type { CardAnswer } from '../../../../shared/agents/chats.ts'

/** The manager of a file's chats, as their panel asks it: what it waits for, and the tasks that it gave out. */
export interface Studio {
  /** Chats can be handed to it. */
  readonly canManage: boolean
  /** Whether a card's answer is still waited for. */
  cardOpen(cardId: string): boolean
  answerCard(cardId: string, answer: CardAnswer): void
  /** Sends what a suggestion says as the owner's next message. */
  pickSuggestion(cardId: string, optionId: string): void
  stopTask(taskId: string): void
  /** Resolves with the reason when it can't start. */
  runTaskAgain(taskId: string, prompt: string): Promise<string | null>
  /** The address of a frame's picture, as it was when the card was made. */
  thumbnail(nodeId: string, cardId: string): Promise<string | null>
  frameSize(nodeId: string): { width: number; height: number } | null
}
