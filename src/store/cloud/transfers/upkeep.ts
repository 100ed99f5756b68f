import { SIZES } from '../../../shared/cloud/limits.ts'
import type { CloudLinks } from '../links.ts'
import type { UploadsHost } from './uploads.ts'

export interface UpkeepHost extends Pick<UploadsHost, 'content' | 'log'> {
  /** A PNG. */
  thumbnail(fileKey: string): Promise<Uint8Array | null>
}

/** What a room gets from its copies besides their changes. */
export class Upkeep {
  constructor(
    private readonly links: CloudLinks,
    private readonly host: UpkeepHost,
  ) {}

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
