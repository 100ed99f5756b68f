import { SIZES } from '../../../shared/cloud/limits.ts'
import type { CloudLinks } from '../links.ts'
import { type Delays, type Sleep, withRetry } from '../retry.ts'
import { missingImages, sendImages } from './send-images.ts'
import { UPLOAD_RETRY_DELAYS, type UploadsHost } from './uploads.ts'

export interface UpkeepHost extends Pick<UploadsHost, 'content' | 'image' | 'imageSizes' | 'log'> {
  /** A PNG. */
  thumbnail(fileKey: string): Promise<Uint8Array | null>
}

/** What a room gets from its copies besides their changes. */
export class Upkeep {
  /** Images that rooms have for sure, by room. */
  readonly #known = new Map<string, Set<string>>()

  constructor(
    private readonly links: CloudLinks,
    private readonly host: UpkeepHost,
    private readonly options: { retryDelays?: Delays; sleep?: Sleep } = {},
  ) {}

  /** The images of a change go ahead of it: whoever gets it can draw them. */
  async sendImages(fileKey: string, images: string[]): Promise<void> {
    const { links, host, options } = this
    const key = links.record(fileKey)?.key
    if (!key) return
    const known = this.#known.get(key) ?? new Set()
    this.#known.set(key, known)
    const asked = images.filter((id) => !known.has(id))
    if (asked.length === 0) return
    const { retryDelays = UPLOAD_RETRY_DELAYS, sleep } = options
    const retry = <T>(request: () => Promise<T>) => withRetry(retryDelays, request, undefined, sleep)
    const sending = { client: links.client, key, read: (id: string) => host.image(id), retry }
    const missing = await missingImages(sending, asked)
    const sizes = await host.imageSizes(missing)
    // one that was lost here would keep all later changes back
    const here = missing.filter((_, i) => sizes[i] != null)
    await sendImages(sending, here)
    for (const id of asked) if (here.includes(id) || !missing.includes(id)) known.add(id)
  }

  /** Renews a room's snapshot; `isAsInRoom` has to hold once the document is read. */
  async renew(fileKey: string, seq: number, isAsInRoom: () => boolean): Promise<boolean> {
    const { links, host } = this
    const { bytes } = await host.content(fileKey)
    const key = links.record(fileKey)?.key
    if (!key || !isAsInRoom()) return false
    await links.client.call('PUT /files/:key/snapshot', {
      params: { key },
      query: { seq: String(seq) },
      bytes,
    })
    void this.sendThumbnail(fileKey)
    return true
  }

  /** False when the cloud gets none. */
  async sendThumbnail(fileKey: string): Promise<boolean> {
    const { links, host } = this
    const record = links.record(fileKey)
    if (!record || record.role === 'viewer' || !links.signedIn) return false
    try {
      const bytes = await host.thumbnail(fileKey)
      if (!bytes || bytes.length > SIZES.thumbnail) return false
      await links.client.ask('PUT /files/:key/thumbnail', { params: { key: record.key }, bytes })
      return true
    } catch (error) {
      host.log('warn', "a thumbnail wasn't sent", error)
      return false
    }
  }
}
