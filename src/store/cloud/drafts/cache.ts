import { t } from '../../../shared/i18n/index.ts'
import { type CacheInfo, StoreError } from '../../../shared/store/index.ts'
import type { DraftsHost } from '../../hosts/drafts-host.ts'
import type { SerialQueue } from '../../serial-queue.ts'
import type { CloudLinks } from '../links.ts'
import { draftStateOf, isRegistered } from './draft-state.ts'

export const DEFAULT_CACHE_LIMIT_BYTES = 5 * 1024 ** 3
export const MIN_CACHE_LIMIT_BYTES = 256 * 1024 ** 2

/**
 * Limits the disk space for drafts that are also in the cloud. If the limit is exceeded, removes documents from this
 * device, beginning with the draft that was opened longest ago.
 */
export class DraftCache {
  #limit: Promise<number> | null = null

  constructor(
    private readonly host: DraftsHost,
    private readonly links: CloudLinks,
    /** Returns the queue in which a file's document is downloaded and removed. */
    private readonly lineOf: (fileKey: string) => SerialQueue,
    private readonly account: () => string | null,
  ) {}

  limit(): Promise<number> {
    this.#limit ??= this.host.load().then(
      (saved) => {
        const limit = (saved as { limitBytes?: unknown } | null)?.limitBytes
        return typeof limit === 'number' && limit > 0 ? limit : DEFAULT_CACHE_LIMIT_BYTES
      },
      () => DEFAULT_CACHE_LIMIT_BYTES,
    )
    return this.#limit
  }

  async setLimit(bytes: number): Promise<void> {
    if (!Number.isFinite(bytes) || bytes < MIN_CACHE_LIMIT_BYTES)
      throw new StoreError('invalid', t('The cache is at least 256 MB'))
    const limitBytes = Math.floor(bytes)
    await this.host.save({ v: 1, limitBytes })
    this.#limit = Promise.resolve(limitBytes)
    await this.evict()
  }

  async getUsage(): Promise<CacheInfo> {
    const cached = await this.#cachedDrafts()
    const pins = await Promise.all(cached.map(({ fileKey }) => this.#mustStay(fileKey)))
    return {
      usedBytes: cached.reduce((sum, { size }) => sum + size, 0),
      limitBytes: await this.limit(),
      files: cached.length,
      pinned: pins.filter(Boolean).length,
    }
  }

  /**
   * Returns the drafts that are on this device and in the cloud, with their sizes in bytes. Begins with the draft that
   * was opened longest ago.
   */
  async #cachedDrafts(): Promise<{ fileKey: string; size: number }[]> {
    const { host } = this
    const files = host.metas().filter((meta) => {
      const place = draftStateOf(meta)
      return isRegistered(place) && !place.remote && place.uid === this.account()
    })
    const openedAt = ({ fileKey }: { fileKey: string }) => host.lastOpened(fileKey) ?? 0
    files.sort((a, b) => openedAt(a) - openedAt(b))
    const sizes = await Promise.all(files.map(({ fileKey }) => host.documentSize(fileKey).catch(() => 0)))
    return files.map(({ fileKey }, i) => ({ fileKey, size: sizes[i]! }))
  }

  /**
   * Whether a draft's document must stay on this device, because it is open or contains something that the cloud lacks.
   * Without a link to the service, it's unknown what the cloud has, so the document stays.
   */
  async #mustStay(fileKey: string): Promise<boolean> {
    const { host, links } = this
    if (host.isOpen(fileKey) || host.isLibrary(fileKey) || !links.record(fileKey)) return true
    if (await host.hasLocalVersions(fileKey).catch(() => true)) return true
    return links.hasUnsentChangesOrImages(fileKey, true).catch(() => true)
  }

  /**
   * Removes documents from this device until the others fit into the limit. With `evictAll`, removes as many as
   * possible. Returns how many were removed.
   */
  async evict(evictAll = false): Promise<number> {
    const limit = await this.limit()
    const cached = await this.#cachedDrafts()
    let used = cached.reduce((sum, { size }) => sum + size, 0)
    let count = 0
    for (const { fileKey, size } of cached) {
      if (!evictAll && used <= limit) break
      if (!(await this.lineOf(fileKey).run(() => this.#removeDocument(fileKey)))) continue
      used -= size
      count++
    }
    if (count > 0) this.host.log('info', `cloud: ${count} drafts left this computer`)
    return count
  }

  async #removeDocument(fileKey: string): Promise<boolean> {
    const { host, links } = this
    const meta = host.getMeta(fileKey)
    const place = meta && draftStateOf(meta)
    if (!place || (await this.#mustStay(fileKey))) return false
    // if the program ends before the document is removed, it is simply downloaded again when needed
    await host.patchMeta(fileKey, { cloud: { ...place, remote: true } })
    links.connectionOf(fileKey)?.stop()
    try {
      if (await this.#mustStay(fileKey)) throw new Error('somebody opened it')
      await host.removeDocument(fileKey)
    } catch (error) {
      host.log('info', `${fileKey} stays in the cache`, error)
      await host.patchMeta(fileKey, { cloud: { ...place } })
      links.reconnect(fileKey)
      return false
    }
    await links.unlink(fileKey)
    return true
  }
}
