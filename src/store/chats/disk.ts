import { readdir, readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { atomicWrite, ensureDir, unlessMissing } from '../disk/atomic.ts'
import type { ChatTexts } from './service.ts'

/** Beside the document; `FileExtras` keeps the folder when the document leaves the computer. */
export const CHATS_FOLDER = 'chats'

export function chatsOnDisk(files: string, tmpDir: string): ChatTexts {
  const folder = (fileKey: string) => join(files, fileKey, CHATS_FOLDER)
  const path = (fileKey: string, id: string) => join(folder(fileKey), `${id}.json`)
  return {
    async ids(fileKey) {
      const names = await readdir(folder(fileKey)).catch(unlessMissing<string[]>([]))
      return names.filter((name) => name.endsWith('.json')).map((name) => name.slice(0, -5))
    },
    read: (fileKey, id) => readFile(path(fileKey, id), 'utf8').catch(unlessMissing(null)),
    async write(fileKey, id, text) {
      await ensureDir(folder(fileKey))
      await atomicWrite(tmpDir, path(fileKey, id), text)
    },
    remove: (fileKey, id) => rm(path(fileKey, id), { force: true }),
    setAside: (fileKey, id) => rename(path(fileKey, id), `${path(fileKey, id)}.damaged-${Date.now()}`),
  }
}
