import type { CardAnswer } from '../../../../shared/agents/chats.ts'

/**
 * What the chat panel needs from the manager agent: its open questions, and the tasks that it has given to other
 * agents.
 */
export interface ManagerPanelApi {
  /** Whether the manager can respond in chats. */
  readonly canManage: boolean
  /** Whether a card is still waiting for the user's answer. */
  isCardOpen(cardId: string): boolean
  answerCard(cardId: string, answer: CardAnswer): void
  /** Sends the chosen suggestion as the user's next message. */
  sendSuggestion(cardId: string, optionId: string): void
  stopTask(taskId: string): void
  /** Starts a task again. Resolves with the reason if it can't start, or else with null. */
  restartTask(taskId: string, prompt: string): Promise<string | null>
  /** Returns the URL of an image that shows a frame as it was when the card was created. */
  thumbnail(nodeId: string, cardId: string): Promise<string | null>
  frameSize(nodeId: string): { width: number; height: number } | null
}
