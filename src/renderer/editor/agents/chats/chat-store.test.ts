/*
 * Checks with fake timers how `ChatStore` repeats a failed save, using a repository that fails
 * until the test frees the disk.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AgentChat } from '../../../../shared/agents/chats.ts'
import type { ChatsRepository } from '../../../../shared/store/index.ts'
import { ChatStore } from './chat-store.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('saves a chat again after the disk was full, unless the chat was deleted', async () => {
  const written: string[] = []
  let isFull = true
  const store = {
    async save(_: string, { id }: AgentChat) {
      if (isFull) throw new Error('ENOSPC: no space left on device, write')
      written.push(id)
    },
    async remove() {},
  } as unknown as ChatsRepository
  const book = new ChatStore(store, 'file', () => {})
  for (const id of ['kept', 'removed']) book.save({ id } as AgentChat)
  // Both first writes have started but their failures aren't handled yet. The failure handler must
  // see that this chat was removed, or the retry would store it again.
  book.remove('removed')
  await vi.advanceTimersByTimeAsync(1000)
  isFull = false
  // Long enough for the retry, which comes 20 seconds after the failure.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(written).toEqual(['kept'])
})
