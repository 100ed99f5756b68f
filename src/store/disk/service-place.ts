/*
 * Assembles the storage that services use in one workspace. Named records become JSON files in the
 * root, while file texts and chats are kept by their own modules, which receive the files folder
 * and `tmp`.
 */
import { join } from 'node:path'
import { createChatFileStorage } from '../chats/disk.ts'
import type { ServiceStorage } from '../service.ts'
import type { WorkspaceDirs } from '../workspace/load-from-disk.ts'
import { readJsonWithBackup, writeJsonWithBackup } from './atomic-files.ts'
import { createDiskFileTexts } from './file-texts.ts'

/** Gives services access to a workspace folder. */
export const createDiskServiceStorage = (
  { root, files, tmp }: Pick<WorkspaceDirs, 'root' | 'files' | 'tmp'>,
  { ws, log }: Pick<ServiceStorage, 'ws' | 'log'>,
): ServiceStorage => ({
  ws,
  log,
  // The name goes into the path unchanged, so equal names share one file.
  recordStorage(name) {
    const path = join(root, `${name}.json`)
    return {
      load: async () => (await readJsonWithBackup(path))?.value ?? null,
      save: (record) => writeJsonWithBackup(tmp, path, record as object),
    }
  },
  fileTextStorage: (name) => createDiskFileTexts(files, tmp, name),
  chats: createChatFileStorage(files, tmp),
})
