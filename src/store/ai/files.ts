import { chmod, readdir, readFile, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isObject } from '../../shared/json.ts'
import { atomicWrite, ensureDir, unlessMissing } from '../disk/atomic.ts'
import type { Log } from '../log.ts'

/** The texts that are kept about AI, by their names within its folder. */
export interface AiFiles {
  /** Null when there is none. */
  read(name: string): Promise<string | null>
  write(name: string, text: string): Promise<void>
  list(folder: string): Promise<string[]>
  remove(name: string): Promise<void>
  /** Puts one that can't be read out of the way, and keeps it. */
  setAside(name: string): Promise<void>
}

export function aiFilesOnDisk(root: string, tmp: string): AiFiles {
  return {
    read: (name) => readFile(join(root, name), 'utf8').catch(unlessMissing(null)),
    async write(name, text) {
      const path = join(root, name)
      await ensureDir(dirname(path))
      // skills and what was asked are nobody else's business
      await chmod(root, 0o700)
      await atomicWrite(tmp, path, text)
    },
    list: (folder) => readdir(join(root, folder)).catch(unlessMissing<string[]>([])),
    remove: (name) => rm(join(root, name), { force: true }),
    setAside: (name) => rename(join(root, name), join(root, `${name}.damaged-${Date.now()}`)),
  }
}

/** An object of that version; null where there is none. A damaged one stays on the disk under another name. */
export async function readRecord(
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
    // put aside below
  }
  log('warn', `ai: ${name} is unreadable; starting it again`)
  await files.setAside(name)
  return null
}
