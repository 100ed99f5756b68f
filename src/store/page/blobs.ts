import { type BlobsRepository, isBlobId, StoreError, sniffMime } from '../../shared/store/index.ts'
import { type BlobStat, detectBlobKind } from '../file-details.ts'
import { sha1Hex } from '../interchange.ts'
import { invalidInputError } from '../workspace/rules.ts'
import { flushToDisk, KEYS, parseRecord, type StoredImage, writeRecord } from './records.ts'
import type { KeyValueStorage } from './storage.ts'

/** Stores images and other binary data in the browser, by their SHA-1 hash. Equal data is stored once. */
export class PageBlobs implements BlobsRepository {
  /** Downloads a blob that isn't in this browser. Resolves to true when it has arrived. */
  downloadMissing: ((id: string) => Promise<boolean>) | null = null

  constructor(private readonly storage: KeyValueStorage) {}

  async put(bytes: Uint8Array, hint?: { mime?: string }) {
    if (!(bytes instanceof Uint8Array)) throw invalidInputError('a blob is bytes')
    const sha1 = await sha1Hex(bytes)
    const mime = sniffMime(bytes, hint?.mime)
    const key = KEYS.blob(sha1)
    if (!this.#has(key)) writeRecord(this.storage, key, { mime, bytes } satisfies StoredImage)
    await flushToDisk(this.storage)
    return { sha1, size: bytes.length, mime }
  }

  async has(ids: string[]): Promise<boolean[]> {
    return ids.map((id) => isBlobId(id) && this.#has(KEYS.blob(id)))
  }

  async get(id: string): Promise<Uint8Array> {
    if (!isBlobId(id)) throw invalidInputError(`not a blob id: ${id}`)
    const found = await this.read(id)
    if (found) return found.bytes
    const late = (await this.downloadMissing?.(id).catch(() => false)) ? await this.read(id) : null
    if (!late) throw new StoreError('not-found', `no blob ${id}`)
    return late.bytes
  }

  /** Returns a blob if it is in memory, without reading from disk. */
  getFromMemory(id: string): StoredImage | null {
    return parseRecord<StoredImage>(this.storage.get(KEYS.blob(id)))
  }

  async read(id: string): Promise<StoredImage | null> {
    const key = KEYS.blob(id)
    return parseRecord<StoredImage>(
      this.storage.getAsync ? await this.storage.getAsync(key) : this.storage.get(key),
    )
  }

  async stat(id: string): Promise<BlobStat | null> {
    const picture = await this.read(id)
    return picture && { size: picture.bytes.length, kind: detectBlobKind(picture.bytes.subarray(0, 16)) }
  }

  #has(key: string): boolean {
    return this.storage.has ? this.storage.has(key) : this.storage.get(key) !== null
  }
}
