import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { t } from '../../shared/i18n/index.ts'
import { StoreError } from '../../shared/store/index.ts'
import { isFileKey } from '../../shared/store/records.ts'
import { atomicWrite, isMissing, renameHeld } from '../disk/atomic.ts'
import { readWhole } from '../disk/read.ts'
import type { CommentsHost } from './service.ts'

/** `FileExtras.dropDocument` has to keep it: it isn't on the server. */
export const COMMENTS_FILE = 'comments.json'

/** Null for a missing file alone. */
const textOf = (path: string): Promise<string | null> =>
  readWhole(path).then(String, (error) => {
    if (isMissing(error)) return null
    throw error
  })

/** Comments beside each file's document: `files` holds a folder for each. */
export function commentsOnDisk(files: string, tmpDir: string): CommentsHost {
  const folderOf = (fileKey: string) => {
    // keys come from pages: none may lead elsewhere
    if (!isFileKey(fileKey)) throw new StoreError('not-found', t('No such file'))
    return join(files, fileKey)
  }
  const pathOf = (fileKey: string) => join(folderOf(fileKey), COMMENTS_FILE)
  return {
    load: async (fileKey) => textOf(pathOf(fileKey)),
    save: async (fileKey, text) => atomicWrite(tmpDir, pathOf(fileKey), text),
    setAside: async (fileKey) => renameHeld(pathOf(fileKey), `${pathOf(fileKey)}.damaged-${Date.now()}`),
    async aside(fileKey) {
      const folder = folderOf(fileKey)
      const names = await readdir(folder).catch((error) => {
        if (isMissing(error)) return []
        throw error
      })
      const damaged = names.filter((name) => name.startsWith(`${COMMENTS_FILE}.damaged`))
      const texts = await Promise.all(damaged.map((name) => textOf(join(folder, name))))
      return texts.filter((text) => text !== null)
    },
    now: Date.now,
    random: Math.random,
  }
}
