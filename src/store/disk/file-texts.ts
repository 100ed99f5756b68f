import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { t } from '../../shared/i18n/index.ts'
import { isFileKey, StoreError } from '../../shared/store/index.ts'
import { type DocumentTextName, type FileTexts, TEXTS_BESIDE_DOCUMENTS } from '../service.ts'
import { atomicWrite, fallbackIfMissing, renameWithRetries } from './atomic-files.ts'
import { readFileBytes } from './read-file.ts'

/** Files next to a document that stay on this device when the document itself is removed from it. */
export const FILE_TEXT_NAMES = TEXTS_BESIDE_DOCUMENTS.map((name) => `${name}.json`)

/** Reads a text file. Returns null if it is missing. */
export const readTextOrNull = (path: string): Promise<string | null> =>
  readFileBytes(path).then(String).catch(fallbackIfMissing(null))

/**
 * Stores one text for each workspace file. `filesFolder` contains one folder for each of them, and `textName` is the
 * text's name in that folder.
 */
export function createDiskFileTexts(
  filesFolder: string,
  tmpDir: string,
  textName: DocumentTextName,
): FileTexts {
  const folderOf = (fileKey: string) => {
    // Keys come from pages. This check prevents paths outside of `filesFolder`.
    if (!isFileKey(fileKey)) throw new StoreError('not-found', t('No such file'))
    return join(filesFolder, fileKey)
  }
  const file = `${textName}.json`
  const pathOf = (fileKey: string) => join(folderOf(fileKey), file)
  return {
    load: async (fileKey: string) => readTextOrNull(pathOf(fileKey)),
    save: async (fileKey: string, text: string) => atomicWrite(tmpDir, pathOf(fileKey), text),
    setAside: async (fileKey: string) =>
      renameWithRetries(pathOf(fileKey), `${pathOf(fileKey)}.damaged-${Date.now()}`),
    async aside(fileKey) {
      const folder = folderOf(fileKey)
      const names = await readdir(folder).catch(fallbackIfMissing<string[]>([]))
      const damaged = names.filter((each) => each.startsWith(`${file}.damaged`))
      const texts = await Promise.all(damaged.map((each) => readTextOrNull(join(folder, each))))
      return texts.filter((text) => text !== null)
    },
  }
}
