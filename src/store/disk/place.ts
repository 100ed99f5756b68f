/*
 * Builds the storage of one workspace for its services: JSON records go into the root, while texts
 * and chats get the files folder, and all of them are given the same temporary folder.
 */
import { join } from 'node:path'
import { chatsOnDisk } from '../chats/disk.ts'
import type { ServicePlace } from '../service.ts'
import type { WorkspaceDirs } from '../workspace/local.ts'
import { readJsonWithBackup, writeJsonWithBackup } from './atomic.ts'
import { textsBeside } from './beside.ts'

/** Gives services access to a workspace folder. */
export const placeOnDisk = (
  { root, files, tmp }: Pick<WorkspaceDirs, 'root' | 'files' | 'tmp'>,
  { ws, log }: Pick<ServicePlace, 'ws' | 'log'>,
): ServicePlace => ({
  ws,
  log,
  record(name) {
    const path = join(root, `${name}.json`)
    return {
      // A missing result and a stored null both load as null.
      load: async () => (await readJsonWithBackup(path))?.value ?? null,
      save: (record) => writeJsonWithBackup(tmp, path, record as object),
    }
  },
  beside: (name) => textsBeside(files, tmp, name),
  chats: chatsOnDisk(files, tmp),
})
