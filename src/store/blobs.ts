import { access, open, readdir, readFile, rm, stat, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { bytesEqual } from '../shared/document/index.ts'
import { type BlobsRepository, isBlobId, StoreError, sniffMime } from '../shared/store/index.ts'
import { atomicWrite, createDurableFolder, isMissing } from './disk/atomic-files.ts'
import { sha1Of } from './disk/schemas.ts'
import { type BlobStat, detectBlobKind } from './file-details.ts'
import { invalidInputError } from './workspace/rules.ts'

const PREFIX = /^[0-9a-f]{2}$/
/** Number of bytes that are read to detect a blob's type. */
const HEAD_BYTES = 16

/**
 * Stores images, videos and other binary data on disk. Each blob is a file named after its SHA-1 hash, so equal blobs
 * are stored once.
 */
export class LocalBlobs implements BlobsRepository {
  /** Downloads a blob that isn't on this device. Resolves to true when it has arrived. */
  downloadMissing: ((id: string) => Promise<boolean>) | null = null

  constructor(
    private readonly dir: string,
    private readonly tmpDir: string,
  ) {}

  path(id: string): string {
    return join(this.dir, id.slice(0, 2), id)
  }

  async put(bytes: Uint8Array, hint?: { mime?: string }) {
    if (!(bytes instanceof Uint8Array)) throw invalidInputError('blobs.put takes a Uint8Array')
    const sha1 = sha1Of(bytes)
    const path = this.path(sha1)
    const isLong = (await stat(path).catch(() => null))?.size === bytes.length
    const known = isLong ? await this.#read(sha1).catch(() => null) : null
    // compare the bytes instead of trusting the file's name, so that a damaged file is replaced
    if (known && bytesEqual(known, bytes)) {
      // Renew the file's date. Otherwise `deleteUnused` could delete an old blob before the change that uses it again
      // is saved.
      const now = new Date()
      await utimes(path, now, now).catch(() => {})
    } else {
      await createDurableFolder(join(this.dir, sha1.slice(0, 2)))
      await atomicWrite(this.tmpDir, path, bytes)
    }
    return { sha1, size: bytes.length, mime: sniffMime(bytes, hint?.mime) }
  }

  async get(id: string): Promise<Uint8Array> {
    if (!isBlobId(id)) throw invalidInputError(`not a blob id: ${id}`)
    const found = await this.#read(id)
    if (found) return found
    const arrived = await this.downloadMissing?.(id).catch(() => false)
    const late = arrived ? await this.#read(id) : null
    if (!late) throw new StoreError('not-found', `no blob ${id}`)
    return late
  }

  async #read(id: string): Promise<Uint8Array | null> {
    try {
      return new Uint8Array(await readFile(this.path(id)))
    } catch (error) {
      if (isMissing(error)) return null
      throw error
    }
  }

  stat(ids: string[]): Promise<(BlobStat | null)[]> {
    return Promise.all(ids.map((id) => (isBlobId(id) ? this.#stat(id) : null)))
  }

  async #stat(id: string): Promise<BlobStat | null> {
    const file = await open(this.path(id), 'r').catch(() => null)
    if (!file) return null
    try {
      const { bytesRead, buffer } = await file.read(new Uint8Array(HEAD_BYTES), 0, HEAD_BYTES, 0)
      return { size: (await file.stat()).size, kind: detectBlobKind(buffer.subarray(0, bytesRead)) }
    } finally {
      await file.close()
    }
  }

  async has(ids: string[]): Promise<boolean[]> {
    if (!Array.isArray(ids)) throw invalidInputError('blobs.has takes a list')
    return Promise.all(ids.map((id) => isBlobId(id) && this.#exists(this.path(id))))
  }

  #exists(path: string): Promise<boolean> {
    return access(path).then(
      () => true,
      () => false,
    )
  }

  async list(): Promise<string[]> {
    const folders = (await readdir(this.dir).catch(() => [] as string[])).filter((name) => PREFIX.test(name))
    const names = await Promise.all(
      folders.map((name) => readdir(join(this.dir, name)).catch(() => [] as string[])),
    )
    return names.flat().filter(isBlobId)
  }

  /**
   * Deletes blobs that aren't in `usedIds`. Blobs added within the last `graceMs` are kept, since the change that
   * refers to them may not be saved yet.
   */
  async deleteUnused(
    usedIds: ReadonlySet<string>,
    now: number,
    graceMs: number,
  ): Promise<{ deleted: number; kept: number }> {
    const result = { deleted: 0, kept: 0 }
    for (const id of await this.list()) {
      if (usedIds.has(id)) continue
      try {
        const path = this.path(id)
        if (now - (await stat(path)).mtimeMs < graceMs) {
          result.kept++
        } else {
          await rm(path)
          result.deleted++
        }
      } catch {}
    }
    return result
  }
}
