import type { AgentChat } from '../agents/chats.ts'

/**
 * Stores the chats with agents about a file. They stay on this device, next to the file, and copies of the file don't
 * contain them.
 */
export interface ChatsRepository {
  /** Lists the chats of a file, newest first. */
  list(fileKey: string): Promise<AgentChat[]>
  /** Saves a chat. An earlier version with the same id is replaced. */
  save(fileKey: string, chat: AgentChat): Promise<void>
  remove(fileKey: string, chatId: string): Promise<void>
  /**
   * Finds attachments that can be deleted. `kept` contains the names of the stored attachments by chat id. Returns the
   * attachments that are no longer mentioned in any chat.
   */
  unusedAttachments(kept: Record<string, string[]>): Promise<Record<string, string[]>>
  /** Returns which of these chats no longer exist because their file was deleted. */
  gone(ids: string[]): Promise<string[]>
}
