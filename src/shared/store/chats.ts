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
   * Finds attachments that can be deleted. Takes the names of attached files by chat id, and returns those that no chat
   * of any file mentions any more.
   */
  unusedAttachments(kept: Record<string, string[]>): Promise<Record<string, string[]>>
  /** Returns the ids of those chats that no longer exist, because their file was deleted. */
  gone(ids: string[]): Promise<string[]>
}
