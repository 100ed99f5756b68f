import type { Dirent } from 'node:fs'
import { readdir, readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isFileKey } from '../../shared/store/index.ts'
import { atomicWrite, createDurableFolder, fallbackIfMissing } from '../disk/atomic-files.ts'
import type { ChatTexts } from './service.ts'

/**
 * Name of the folder with a file's chats, next to its document. `FileFolders` keeps this folder when it removes the
 * document from this device.
 */
export const CHATS_FOLDER = 'chats'

export function createChatFileStorage(filesDir: string, tmpDir: string): ChatTexts {
  const folder = (fileKey: string) => join(filesDir, fileKey, CHATS_FOLDER)
  const path = (fileKey: string, id: string) => join(folder(fileKey), `${id}.json`)
  return {
    async listIds(fileKey) {
      const names = await readdir(folder(fileKey)).catch(fallbackIfMissing<string[]>([]))
      return names.filter((name) => name.endsWith('.json')).map((name) => name.slice(0, -5))
    },
    read: (fileKey, id) => readFile(path(fileKey, id), 'utf8').catch(fallbackIfMissing(null)),
    async write(fileKey, id, text) {
      await createDurableFolder(folder(fileKey))
      await atomicWrite(tmpDir, path(fileKey, id), text)
    },
    async *readFromAllFiles(ids) {
      const entries = await readdir(filesDir, { withFileTypes: true }).catch(fallbackIfMissing<Dirent[]>([]))
      for (const { name: fileKey } of entries.filter((entry) => entry.isDirectory()))
        for (const name of await readdir(folder(fileKey)).catch(fallbackIfMissing<string[]>([]))) {
          const id = name.split('.')[0]!
          if (ids.has(id))
            yield {
              id,
              text: await readFile(join(folder(fileKey), name), 'utf8').catch(fallbackIfMissing('')),
            }
        }
    },
    remove: (fileKey, id) => rm(path(fileKey, id), { force: true }),
    setAside: (fileKey, id) => rename(path(fileKey, id), `${path(fileKey, id)}.damaged-${Date.now()}`),
  }
}

/**
 * Returns the ids of images in social media posts that aren't in any document yet. Only chats refer to these images.
 */
export async function findWaitingChatImageIds(filesDir: string): Promise<string[]> {
  const blobs: string[] = []
  for (const fileKey of (await readdir(filesDir)).filter(isFileKey)) {
    const texts = createChatFileStorage(filesDir, '')
    for (const id of await texts.listIds(fileKey)) {
      const text = (await texts.read(fileKey, id)) ?? ''
      // this can't match the text of a message, because quotes in it are escaped with a backslash
      for (const [, blob] of text.matchAll(/"waitingBlob":"([0-9a-f]{40})"/g)) blobs.push(blob!)
    }
  }
  return blobs
}
