/*
 * Lets the store's services save their own records and the texts that accompany a file, without
 * knowing the keys. Both kinds of save resolve only after `flushToDisk`, which throws if the disk
 * refuses the data. A record that is missing or can't be parsed loads as null.
 */
import type { ServiceStorage } from '../service.ts'
import { createChatStorage } from './chats.ts'
import { flushToDisk, KEYS, parseRecord, writeRecord } from './records.ts'
import type { KeyValueStorage } from './storage.ts'

/** Gives the store's services access to the browser's storage. */
export const createServiceStorage = (
  storage: KeyValueStorage,
  { ws, log }: Pick<ServiceStorage, 'ws' | 'log'>,
): ServiceStorage => ({
  ws,
  log,
  recordStorage: (name) => ({
    load: async () => parseRecord(storage.get(KEYS.own(name))),
    async save(record) {
      writeRecord(storage, KEYS.own(name), record)
      await flushToDisk(storage)
    },
  }),
  fileTextStorage(name) {
    const key = (fileKey: string) => KEYS.beside(fileKey, name)
    // For a file's comments this gives `mirelo.dev.FILEKEY.comments.damaged`, which later saves of
    // the comments don't touch.
    const damaged = (fileKey: string) => `${key(fileKey)}.damaged`
    return {
      load: async (fileKey) => storage.get(key(fileKey)),
      async save(fileKey, text) {
        storage.set(key(fileKey), text)
        await flushToDisk(storage)
      },
      async setAside(fileKey) {
        storage.set(damaged(fileKey), storage.get(key(fileKey)) ?? '')
      },
      aside: async (fileKey) => [storage.get(damaged(fileKey)) ?? ''],
    }
  },
  chats: createChatStorage(storage),
})
