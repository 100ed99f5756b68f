import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import {
  atomicWrite,
  createDurableFolder,
  fallbackIfMissing,
  readJsonWithBackup,
  writeJsonWithBackup,
} from '../disk/atomic-files.ts'

/** Storage for brands. Each brand has a folder with its record and its images, which are stored unchanged. */
export interface BrandFiles {
  folders(): Promise<string[]>
  /** Returns null if neither the record nor its backup can be read. */
  load(brandId: string, isSound: (value: unknown) => boolean): Promise<unknown>
  save(brandId: string, record: object): Promise<void>
  removeBrand(brandId: string): Promise<void>
  picture(brandId: string, name: string): Promise<Uint8Array | null>
  savePicture(brandId: string, name: string, bytes: Uint8Array): Promise<void>
  removePicture(brandId: string, name: string): Promise<void>
}

export function createBrandFileStorage(root: string, tmpDir: string): BrandFiles {
  const path = (brandId: string, name = 'brand.json') => join(root, brandId, name)
  return {
    async folders() {
      const entries = await readdir(root, { withFileTypes: true }).catch(fallbackIfMissing([]))
      return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)
    },
    load: async (brandId, isSound) => (await readJsonWithBackup(path(brandId), isSound))?.value ?? null,
    async save(brandId, record) {
      await createDurableFolder(join(root, brandId))
      await writeJsonWithBackup(tmpDir, path(brandId), record)
    },
    removeBrand: (brandId) => rm(join(root, brandId), { recursive: true, force: true }),
    picture: (brandId, name) => readFile(path(brandId, name)).catch(fallbackIfMissing(null)),
    async savePicture(brandId, name, bytes) {
      await createDurableFolder(join(root, brandId))
      await atomicWrite(tmpDir, path(brandId, name), bytes)
    },
    removePicture: (brandId, name) => rm(path(brandId, name), { force: true }),
  }
}
