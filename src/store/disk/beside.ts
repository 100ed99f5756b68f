import { join } from 'node:path'
import { t } from '../../shared/i18n/index.ts'
import { isFileKey, StoreError } from '../../shared/store/index.ts'
import { atomicWrite, isMissing, renameHeld } from './atomic.ts'
import { readWhole } from './read.ts'

/** Records that lie beside a file's document and that no server has: they stay when the document leaves this computer. */
export const BESIDE_DOCUMENT = ['comments.json', 'dev-resources.json', 'code-connect.json'] as const

/** Null for a missing file alone. */
export const textOf = (path: string): Promise<string | null> =>
  readWhole(path).then(String, (error) => {
    if (isMissing(error)) return null
    throw error
  })

/** Texts of one name beside each file's document: `files` holds a folder for each. */
export function textsBeside(files: string, tmpDir: string, name: (typeof BESIDE_DOCUMENT)[number]) {
  const folderOf = (fileKey: string) => {
    // keys come from pages: none may lead elsewhere
    if (!isFileKey(fileKey)) throw new StoreError('not-found', t('No such file'))
    return join(files, fileKey)
  }
  const pathOf = (fileKey: string) => join(folderOf(fileKey), name)
  return {
    folderOf,
    load: async (fileKey: string) => textOf(pathOf(fileKey)),
    save: async (fileKey: string, text: string) => atomicWrite(tmpDir, pathOf(fileKey), text),
    setAside: async (fileKey: string) =>
      renameHeld(pathOf(fileKey), `${pathOf(fileKey)}.damaged-${Date.now()}`),
  }
}
