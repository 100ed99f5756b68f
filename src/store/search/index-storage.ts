import { open, readdir, readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { atomicWrite, createDurableFolder, fallbackIfMissing } from '../disk/atomic-files.ts'

/** Storage for search indexes. They have a separate folder. */
export interface IndexFiles {
  /** Returns a file's size in bytes, or null if it doesn't exist. */
  size(name: string): Promise<number | null>
  /** Reads a part of a file. If the file ends earlier, fewer bytes are returned. */
  readPart(name: string, at: number, length: number): Promise<Uint8Array>
  read(name: string): Promise<Uint8Array>
  write(name: string, bytes: Uint8Array): Promise<void>
  remove(name: string): Promise<void>
  list(): Promise<string[]>
}

export function indexFilesOnDisk(root: string, tmp: string): IndexFiles {
  return {
    size: (name) => stat(join(root, name)).then(({ size }) => size, fallbackIfMissing(null)),
    async readPart(name, at, length) {
      const file = await open(join(root, name))
      try {
        const bytes = new Uint8Array(length)
        const { bytesRead } = await file.read(bytes, 0, length, at)
        return bytes.subarray(0, bytesRead)
      } finally {
        await file.close()
      }
    },
    read: (name) => readFile(join(root, name)),
    async write(name, bytes) {
      await createDurableFolder(root)
      await atomicWrite(tmp, join(root, name), bytes)
    },
    remove: (name) => rm(join(root, name), { force: true }),
    list: () => readdir(root).catch(fallbackIfMissing<string[]>([])),
  }
}
