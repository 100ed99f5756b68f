import { SIZES } from '../../../shared/cloud/limits.ts'
import type { CloudLinks } from '../links.ts'
import type { UploadsHost } from './uploads.ts'

export interface UpkeepHost extends Pick<UploadsHost, 'content' | 'log'> {
  /** Returns a file's thumbnail as PNG, or null if there is none. */
  thumbnail(fileKey: string): Promise<Uint8Array | null>
}

/** Uploads new snapshots and thumbnails of shared files, in addition to their changes. */
export class SnapshotUploads {
  constructor(
    private readonly links: CloudLinks,
    private readonly host: UpkeepHost,
  ) {}

  /**
   * Uploads the current document as the service's snapshot after the change number `seq`. If `isStillInSync` returns
   * false after the document was read, it may contain a newer local change. Then nothing is uploaded and the result is
   * false.
   */
  async uploadSnapshot(fileKey: string, seq: number, isStillInSync: () => boolean): Promise<boolean> {
    const { links, host } = this
    const { bytes } = await host.content(fileKey)
    const key = links.record(fileKey)?.key
    if (!key || !isStillInSync()) return false
    await links.client.call('PUT /files/:key/snapshot', {
      params: { key },
      query: { seq: String(seq) },
      bytes,
    })
    void this.sendThumbnail(fileKey)
    return true
  }

  /** Uploads a file's thumbnail. Returns false if there is none or the upload isn't possible. */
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
