/*
 * Builds the object through which services keep data in a key-value storage. Records are stored as
 * JSON under a key of their own, while the texts that belong to a file are stored unchanged. Both
 * kinds of save wait for `settled` before they resolve.
 */
import type { ServicePlace } from '../service.ts'
import { chatsInPage } from './chats.ts'
import { KEYS, readRecord, settled, writeRecord } from './records.ts'
import type { KeyValueStorage } from './storage.ts'

/** Gives the store's services access to the browser's storage. */
export const placeInPage = (
  storage: KeyValueStorage,
  { ws, log }: Pick<ServicePlace, 'ws' | 'log'>,
): ServicePlace => ({
  ws,
  log,
  record: (name) => ({
    load: async () => readRecord(storage.get(KEYS.own(name))),
    async save(record) {
      writeRecord(storage, KEYS.own(name), record)
      await settled(storage)
    },
  }),
  beside(name) {
    const key = (fileKey: string) => KEYS.beside(fileKey, name)
    // The suffix gives a text that was set aside its own key, so the next save doesn't overwrite
    // it.
    const damaged = (fileKey: string) => `${key(fileKey)}.damaged`
    return {
      load: async (fileKey) => storage.get(key(fileKey)),
      async save(fileKey, text) {
        storage.set(key(fileKey), text)
        await settled(storage)
      },
      async setAside(fileKey) {
        storage.set(damaged(fileKey), storage.get(key(fileKey)) ?? '')
      },
      aside: async (fileKey) => [storage.get(damaged(fileKey)) ?? ''],
    }
  },
  chats: chatsInPage(storage),
})
