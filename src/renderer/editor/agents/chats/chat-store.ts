import type { AgentChat, StudioTask, WorkerLog } from '../../../../shared/agents/chats.ts'
import type { ChatsRepository } from '../../../../shared/store/index.ts'
import { hasEnded } from '../tasks/queue.ts'
import { answerPreviewLine, finishParts, removeCancelledImages } from './responses.ts'

/** How often a chat is saved while a response is growing, in ms. */
const SAVE_EVERY_MS = 1000
/** How long to wait before saving a chat again after an error, in ms. A full disk may have space by then. */
const RETRY_AFTER_MS = 20_000

/**
 * Prepares a stored task for a file that was closed and opened again. No agent works on the task anymore, and its
 * changes can no longer be undone.
 */
function restoreStoredTask(task: StudioTask): StudioTask {
  const { changes: _, ...log } = task.worker ?? {}
  const known = task.worker && (log as WorkerLog)
  if (hasEnded(task)) return { ...task, ...(known && { worker: known }) }
  const worker = known && { ...known, state: 'stopped' as const, parts: finishParts(known.parts, true) }
  return { ...task, state: 'stopped', endedAt: task.endedAt ?? Date.now(), ...(worker && { worker }) }
}

/**
 * Prepares a stored chat for a file that was closed and opened again. Responses that were still running count as
 * stopped, and their changes can no longer be undone.
 */
export function restoreStoredChat(chat: AgentChat): AgentChat {
  const messages = chat.messages.map((message) => {
    if (message.role !== 'assistant') return message
    const { changes: _, ...answer } = message
    if (answer.state !== 'running') return { ...answer, parts: removeCancelledImages(answer.parts) }
    return {
      ...answer,
      state: 'stopped' as const,
      parts: removeCancelledImages(finishParts(answer.parts, true)),
    }
  })
  const tasks = chat.tasks?.map(restoreStoredTask)
  const [was, last] = [chat.messages.at(-1), messages.at(-1)]
  const status =
    was?.role === 'assistant' &&
    was.state === 'running' &&
    last?.role === 'assistant' &&
    answerPreviewLine(last)
  return { ...chat, messages, ...(tasks && { tasks }), ...(status && { status }) }
}

/** Saves the chats of a file on disk, each one separately. If `store` is null, chats are lost when the page closes. */
export class ChatStore {
  readonly #pending = new Map<string, { chat: AgentChat; timer: ReturnType<typeof setTimeout> }>()
  readonly #writing = new Set<Promise<unknown>>()
  readonly #removed = new Set<string>()

  constructor(
    private readonly store: ChatsRepository | null,
    private readonly fileKey: string,
    private readonly report: (error: unknown) => void = (error) =>
      console.error('agents: a chat isn’t saved', error),
  ) {}

  async load(): Promise<AgentChat[]> {
    if (!this.store) return []
    return (await this.store.list(this.fileKey)).map(restoreStoredChat)
  }

  /** Saves a chat: immediately, or within a second while a response is still growing. */
  save(chat: AgentChat, isResponseRunning = false): void {
    const known = this.#pending.get(chat.id)
    if (isResponseRunning) {
      if (known) known.chat = chat
      else this.#pending.set(chat.id, { chat, timer: setTimeout(() => this.#flush(chat.id), SAVE_EVERY_MS) })
      return
    }
    if (known) known.chat = chat
    else this.#pending.set(chat.id, { chat, timer: setTimeout(() => {}, 0) })
    this.#flush(chat.id)
  }

  #flush(id: string) {
    const waiting = this.#pending.get(id)
    if (!waiting) return
    clearTimeout(waiting.timer)
    this.#pending.delete(id)
    if (this.store) this.#trackWrite(this.#write(this.store, waiting.chat))
  }

  async #write(store: ChatsRepository, chat: AgentChat): Promise<void> {
    try {
      await store.save(this.fileKey, chat)
    } catch (error) {
      if (!this.#pending.has(chat.id) && !this.#removed.has(chat.id))
        this.#pending.set(chat.id, { chat, timer: setTimeout(() => this.#flush(chat.id), RETRY_AFTER_MS) })
      throw error
    }
  }

  #trackWrite(work: Promise<unknown>) {
    const kept = work.catch(this.report).finally(() => this.#writing.delete(kept))
    this.#writing.add(kept)
  }

  remove(id: string): void {
    this.#removed.add(id)
    clearTimeout(this.#pending.get(id)?.timer)
    this.#pending.delete(id)
    if (this.store) this.#trackWrite(this.store.remove(this.fileKey, id))
  }

  /** Saves all chats that are still waiting. Resolves when they are on disk. */
  async saveAllPending(): Promise<void> {
    for (const id of [...this.#pending.keys()]) this.#flush(id)
    await Promise.all(this.#writing)
  }
}
