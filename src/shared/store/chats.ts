import type { AgentChat } from '../agents/chats.ts'

/** Chats with agents, kept beside the file on this computer alone: copies of the file don't have them. */
export interface ChatsRepository {
  /** The newest first. */
  list(fileKey: string): Promise<AgentChat[]>
  /** In place of the chat with its id. */
  save(fileKey: string, chat: AgentChat): Promise<void>
  remove(fileKey: string, chatId: string): Promise<void>
  /** Of files that were attached to chats, by the chats' ids, the names that no chat of any file has any more. */
  unusedAttachments(kept: Record<string, string[]>): Promise<Record<string, string[]>>
  /** Those of these chats that went with their file. */
  gone(ids: string[]): Promise<string[]>
}
