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

export function createDiskIndexFiles(indexFolder: string, tmpDir: string): IndexFiles {
  return {
    size: (name) => stat(join(indexFolder, name)).then(({ size }) => size, fallbackIfMissing(null)),
    async readPart(name, at, length) {
      const file = await open(join(indexFolder, name))
      try {
        const bytes = new Uint8Array(length)
        const { bytesRead } = await file.read(bytes, 0, length, at)
        return bytes.subarray(0, bytesRead)
      } finally {
        await file.close()
      }
    },
    read: (name) => readFile(join(indexFolder, name)),
    async write(name, bytes) {
      await createDurableFolder(indexFolder)
      await atomicWrite(tmpDir, join(indexFolder, name), bytes)
    },
    remove: (name) => rm(join(indexFolder, name), { force: true }),
    list: () => readdir(indexFolder).catch(fallbackIfMissing<string[]>([])),
  }
}
