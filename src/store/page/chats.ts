/*
 * Keeps chat texts as separate records in the page's key-value storage, one per file and chat id.
 * Changes resolve only after the storage has been flushed to disk.
 */
import type { ChatTexts } from '../chats/service.ts'
import { flushToDisk, KEYS } from './records.ts'
import type { KeyValueStorage } from './storage.ts'

export function createChatStorage(storage: KeyValueStorage): ChatTexts {
  const key = (fileKey: string, id: string) => `${KEYS.chats(fileKey)}${id}`
  return {
    listIds: async (fileKey) =>
      storage.keys(KEYS.chats(fileKey)).map((each) => each.slice(KEYS.chats(fileKey).length)),
    read: async (fileKey, id) => storage.get(key(fileKey, id)),
    async write(fileKey, id, text) {
      storage.set(key(fileKey, id), text)
      await flushToDisk(storage)
    },
    async *readFromAllFiles(ids) {
      for (const each of storage.keys(KEYS.allChats)) {
        // The id is whatever follows the last dot of the key, so an id must not contain a dot
        // itself.
        const id = each.slice(each.lastIndexOf('.') + 1)
        if (ids.has(id)) yield { id, text: storage.get(each) ?? '' }
      }
    },
    async remove(fileKey, id) {
      storage.remove(key(fileKey, id))
      await flushToDisk(storage)
    },
    async setAside(fileKey, id) {
      const text = storage.get(key(fileKey, id))
      storage.remove(key(fileKey, id))
      // A text that was missing is set aside as an empty one.
      storage.set(`${KEYS.damagedChats(fileKey)}${id}`, text ?? '')
      await flushToDisk(storage)
    },
  }
}
