import { type AgentChat, CHAT_ID } from '../../shared/agents/chats.ts'
import { isObject } from '../../shared/json.ts'
import type { ChatsRepository } from '../../shared/store/index.ts'
import type { Log } from '../log.ts'
import { SerialQueue } from '../serial-queue.ts'
import { invalidInputError } from '../workspace/rules.ts'

/** Storage for chats with AI agents. Each chat is a JSON text that belongs to a file. */
export interface ChatTexts {
  listIds(fileKey: string): Promise<string[]>
  read(fileKey: string, id: string): Promise<string | null>
  write(fileKey: string, id: string, text: string): Promise<void>
  remove(fileKey: string, id: string): Promise<void>
  /** Returns the texts of all chats with these ids, whichever file they belong to, including damaged ones. */
  readFromAllFiles(ids: ReadonlySet<string>): AsyncIterable<{ id: string; text: string }>
  /** Renames a damaged chat instead of deleting it. */
  setAside(fileKey: string, id: string): Promise<void>
}

export interface ChatsHost {
  texts: ChatTexts
  /** Throws if the file doesn't exist. */
  checkFile(fileKey: string): void
  log: Log
}

const MAX_CHAT_LENGTH = 64 << 20

function checkChatId(value: unknown): string {
  if (typeof value !== 'string' || !CHAT_ID.test(value)) throw invalidInputError('bad chat id')
  return value
}

function parseChat(text: string, expectedId: string): AgentChat | null {
  try {
    const chat = JSON.parse(text) as AgentChat
    return isObject(chat) && chat.id === expectedId && Array.isArray(chat.messages) ? chat : null
  } catch {
    return null
  }
}

export function createChatsService({ texts, checkFile, log }: ChatsHost): ChatsRepository {
  // one queue per file, so that changes to a chat are saved in the order in which they were made
  const queues = new Map<string, SerialQueue>()
  const inTurn = <T>(fileKey: string, task: () => Promise<T>): Promise<T> => {
    checkFile(fileKey)
    const queue = queues.get(fileKey) ?? new SerialQueue()
    queues.set(fileKey, queue)
    return queue.run(task)
  }
  return {
    list: async (fileKey) =>
      inTurn(fileKey, async () => {
        const chats: AgentChat[] = []
        for (const id of await texts.listIds(fileKey)) {
          const text = await texts.read(fileKey, id)
          const chat = text === null ? null : parseChat(text, id)
          if (chat) chats.push(chat)
          else if (text !== null) {
            log('error', `${fileKey}: the chat ${id} can’t be read and was set aside`)
            await texts.setAside(fileKey, id)
          }
        }
        return chats.sort((a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0))
      }),
    async save(fileKey, chat) {
      const id = checkChatId((chat as Partial<AgentChat> | null)?.id)
      if (!Array.isArray(chat.messages)) throw invalidInputError('a chat has messages')
      const text = JSON.stringify(chat)
      if (text.length > MAX_CHAT_LENGTH) throw invalidInputError('the chat is too long')
      return inTurn(fileKey, () => texts.write(fileKey, id, text))
    },
    async unusedAttachments(kept) {
      const unused = new Map(Object.entries(kept).map(([id, names]) => [id, new Set(names)]))
      for await (const { id, text } of texts.readFromAllFiles(new Set(unused.keys()))) {
        const names = unused.get(id)!
        for (const name of names) if (text.includes(name)) names.delete(name)
      }
      return Object.fromEntries([...unused].map(([id, names]) => [id, [...names]]))
    },
    async gone(ids) {
      const gone = new Set(ids)
      for await (const { id } of texts.readFromAllFiles(new Set(ids))) gone.delete(id)
      return [...gone]
    },
    remove: async (fileKey, chatId) => inTurn(fileKey, () => texts.remove(fileKey, checkChatId(chatId))),
  }
}
