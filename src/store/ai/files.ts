import { chmod, readdir, readFile, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isObject } from '../../shared/json.ts'
import { atomicWrite, createDurableFolder, fallbackIfMissing } from '../disk/atomic-files.ts'
import type { Log } from '../log.ts'

/**
 * Reads and writes the text files of AI features, such as skills and usage records. Names are paths relative to the
 * folder of these features.
 */
export interface AiFiles {
  /** Returns null if the file doesn't exist. */
  read(name: string): Promise<string | null>
  write(name: string, text: string): Promise<void>
  list(folder: string): Promise<string[]>
  remove(name: string): Promise<void>
  /** Renames a damaged file instead of deleting it, so that a new one can be written. */
  setAside(name: string): Promise<void>
}

export function createAiFileStorage(root: string, tmpDir: string): AiFiles {
  return {
    read: (name) => readFile(join(root, name), 'utf8').catch(fallbackIfMissing(null)),
    async write(name, text) {
      const path = join(root, name)
      await createDurableFolder(dirname(path))
      // other users of this device mustn't read skills and usage
      await chmod(root, 0o700)
      await atomicWrite(tmpDir, path, text)
    },
    list: (folder) => readdir(join(root, folder)).catch(fallbackIfMissing<string[]>([])),
    remove: (name) => rm(join(root, name), { force: true }),
    setAside: (name) => rename(join(root, name), join(root, `${name}.damaged-${Date.now()}`)),
  }
}

/**
 * Reads a JSON record. Returns null if the record doesn't exist or is damaged. A damaged file is renamed, so that a new
 * one can be written.
 */
export async function readOrSetAsideAiRecord(
  files: AiFiles,
  name: string,
  log: Log,
): Promise<Record<string, unknown> | null> {
  const text = await files.read(name)
  if (text === null) return null
  try {
    const value: unknown = JSON.parse(text)
    if (isObject(value) && value.v === 1) return value
  } catch {
    // handled below
  }
  log('warn', `ai: ${name} is unreadable; starting it again`)
  await files.setAside(name)
  return null
}
