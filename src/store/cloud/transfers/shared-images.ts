import type { Message } from '../../../shared/schema/index.ts'
import { isStoreError } from '../../../shared/store/index.ts'
import { forEachLimited } from '../../for-each-limited.ts'
import type { Log } from '../../log.ts'
import type { TimeSource } from '../link-host.ts'
import type { LinkRecord } from '../link-record.ts'
import type { CloudLinks } from '../links.ts'
import { isTemporaryError, rejectOnAbort } from '../retry.ts'
import { imageDownloadOrder } from './download-order.ts'
import {
  DOWNLOADS_AT_ONCE,
  type DownloadOptions,
  downloadImage,
  ImageDownloads,
  type ImageStore,
} from './downloads.ts'
import type { TransferList } from './transfer-list.ts'

/** How long another user's change may be held back until its images are downloaded, in ms. */
const MAX_CHANGE_DELAY = 1000
/** How long the upload of a file waits for images that are still being downloaded to this device, in ms. */
const MAX_UPLOAD_DELAY = 1000
/** Time in ms during which notifications of new images are collected. A user may add a thousand at once. */
const GATHER_MS = 300

export interface ImagesHost extends ImageStore {
  /** Returns null if the file isn't on this device any more. */
  name(fileKey: string): string | null
  /** Returns the images that a file uses. The result may include some that it doesn't use any more. */
  imagesOf(fileKey: string): Promise<readonly string[]>
  /**
   * Downloads an image from an organisation's library, including the libraries that `fileKey` uses. Returns false if no
   * library has the image. Throws if the service can't be reached.
   */
  fromLibrary(sha1: string, fileKey?: string): Promise<boolean>
  /** Returns the sizes of images in bytes, or null for each that isn't on this device. */
  sizes(ids: string[]): Promise<(number | null)[]>
  time: TimeSource
  log: Log
}

/**
 * Downloads the images of shared files. The list of missing images is saved with the file's link, so that they are
 * requested again after a restart.
 */
export class SharedImages {
  readonly downloads: ImageDownloads
  /** Images that others have just uploaded, by file. */
  readonly #came = new Map<string, string[]>()

  constructor(
    private readonly links: CloudLinks,
    tracker: TransferList,
    private readonly host: ImagesHost,
    private readonly options: Omit<DownloadOptions, 'onDone'> = {},
  ) {
    this.downloads = new ImageDownloads(links.client, tracker, host, {
      ...options,
      onArrived: (sha1) => this.noteArrived(sha1),
      // save later, since thousands of images may arrive one by one, and the next start checks anyway which are on this
      // device
      onDone: () => links.saveLinksSoon(),
    })
  }

  /** Called when an image has arrived on this device, from wherever. */
  noteArrived(sha1: string): void {
    void this.#removeFromMissing(sha1)
    this.options.onArrived?.(sha1)
  }

  async #removeFromMissing(sha1: string): Promise<void> {
    for (const [fileKey, record] of await this.links.records())
      if (record.images?.includes(sha1) && this.links.ownsLink(fileKey))
        removeFromMissing(record, new Set([sha1]))
  }

  #saveLinks(): Promise<void> {
    return this.links
      .saveLinks()
      .catch((error) => this.host.log('error', "a file's images weren't noted", error))
  }

  /**
   * Returns the images that a file lacks, and saves their list. The saved list may be incomplete after a crash or if an
   * earlier version of the application wrote it, so it is compared with the document.
   */
  async #updateMissing(fileKey: string): Promise<string[]> {
    const { links, host } = this
    const shown = await host.imagesOf(fileKey).catch((error) => {
      host.log('warn', `${fileKey}: which images it shows is unknown`, error)
      return []
    })
    const ids = [...new Set([...(links.record(fileKey)?.images ?? []), ...shown])]
    const here = await host.has(ids)
    const record = links.record(fileKey)
    const isNews = removeFromMissing(record, new Set(ids.filter((_, i) => here[i])))
    const missing = ids.filter((_, i) => !here[i])
    if (addToMissing(record, missing) || isNews) await this.#saveLinks()
    return links.record(fileKey)?.images ?? []
  }

  async #queueDownloads(fileKey: string, images: { first?: string[]; rest: string[] }): Promise<void> {
    const key = this.links.record(fileKey)?.key
    const name = this.host.name(fileKey)
    if (!key || name === null) return
    try {
      const missing = await this.downloads.queueMissingImages({ fileKey, key, name }, images)
      if (addToMissing(this.links.record(fileKey), missing)) await this.#saveLinks()
    } catch (error) {
      this.host.log('warn', "a file's images couldn't be queued", error)
    }
  }

  /** Starts to download the images of a new local copy. Never throws, so that the file opens in any case. */
  async follow(fileKey: string, document: Message): Promise<void> {
    await this.#queueDownloads(fileKey, imageDownloadOrder(document))
  }

  /** Requests all missing images after signing in. */
  async resume(): Promise<void> {
    for (const [fileKey, { images, uid }] of await this.links.records())
      if (images && (uid === undefined || uid === this.links.userId)) await this.ask(fileKey)
  }

  /**
   * Requests a file's missing images. Called with each connection, since they may have been uploaded while this device
   * was offline.
   */
  async ask(fileKey: string): Promise<void> {
    await this.#downloadAvailable(fileKey, await this.#updateMissing(fileKey))
  }

  /**
   * Downloads those missing images that the service has. The others aren't requested, because the service sends a
   * notification when they are uploaded.
   */
  async #downloadAvailable(fileKey: string, lacking: string[]): Promise<void> {
    const key = this.links.record(fileKey)?.key
    if (!key || lacking.length === 0) return
    const there = await this.downloads.sizesAtService(key, lacking).catch(() => null)
    await this.#queueDownloads(fileKey, { rest: there ? lacking.filter((id) => id in there) : lacking })
  }

  /** Called when a user has uploaded an image of a file. Downloads the image if this device lacks it. */
  async queueUploadedImage(fileKey: string, sha1: string): Promise<void> {
    if (this.downloads.markNewlyUploaded(sha1) || !this.links.record(fileKey)?.images?.includes(sha1)) return
    const others = this.#came.get(fileKey)
    if (others) return void others.push(sha1)
    const rest = [sha1]
    this.#came.set(fileKey, rest)
    await new Promise<void>((done) => void this.host.time.after(GATHER_MS, done))
    this.#came.delete(fileKey)
    await this.#queueDownloads(fileKey, { rest })
  }

  /**
   * Downloads an image that isn't on this device, from a library or from any shared file that uses it. Returns false if
   * the image can't be found anywhere. Throws if the service can't be reached. `uploaderFileKey` is a file whose copy
   * at the service lacks the image, so it is skipped.
   */
  async downloadFromAnywhere(sha1: string, uploaderFileKey?: string): Promise<boolean> {
    const { links, host } = this
    let lacking: unknown = null
    const gets = (getting: Promise<unknown>) =>
      getting.then(
        (isHere) => isHere !== false,
        (error) => {
          if (isTemporaryError(error)) lacking = error
          return false
        },
      )
    if (await gets(host.fromLibrary(sha1, uploaderFileKey))) return true
    if (await this.downloads.prioritizeDownload(sha1)) return true
    const owing = uploaderFileKey === undefined ? undefined : links.record(uploaderFileKey)?.key
    // also try shared files whose downloads aren't queued on this page, for example after a restart
    const rooms = (await links.roomKeysAwaitingImage(sha1)).filter((key) => key !== owing)
    for (const key of rooms)
      if (await gets(downloadImage(links.client, key, sha1).then((bytes) => host.put(bytes)))) return true
    if (lacking) throw lacking
    return false
  }

  /**
   * Returns the sizes of images that are about to be uploaded, in bytes. If an image isn't on this device, its download
   * is started. The size is undefined if that takes too long, and null if the image can't be found anywhere.
   */
  async measureOrDownload(imageIds: string[]): Promise<(number | null | undefined)[]> {
    const { host } = this
    const sizes = await host.sizes(imageIds)
    const soon = new Promise<undefined>(
      (late) => void host.time.after(MAX_UPLOAD_DELAY, () => late(undefined)),
    )
    const late = (id: string) =>
      this.downloadFromAnywhere(id).then(
        async (comes) => (comes ? (await host.sizes([id]))[0]! : null),
        () => undefined,
      )
    return Promise.all(imageIds.map((id, i) => sizes[i] ?? Promise.race([late(id), soon])))
  }

  /** Replaces an image that is damaged on this device with the one at the service. */
  async replaceDamaged(key: string, sha1: string): Promise<void> {
    await this.host.put(await downloadImage(this.links.client, key, sha1))
    this.noteArrived(sha1)
  }

  /**
   * Downloads the images of a colleague's change before the change is shown, but waits for 1 s at most. While any image
   * is late, further changes don't wait at all.
   */
  async downloadChangeImages(fileKey: string, imageIds: string[]): Promise<void> {
    const record = this.links.record(fileKey)
    if (!record || imageIds.length === 0) return
    const { key } = record
    const here = await this.host.has(imageIds)
    const late = new Set(imageIds.filter((_, i) => !here[i]))
    if (late.size === 0) return
    // save the list first, since the service may announce an image right after it was requested
    addToMissing(record, late)
    const absent = new Set<string>()
    if (this.downloads.missingImagesOf(fileKey).length === 0) {
      const signal = AbortSignal.timeout(MAX_CHANGE_DELAY)
      const get = async (sha1: string) => {
        if (!(await this.downloads.prioritizeDownload(sha1)))
          await this.host.put(await downloadImage(this.links.client, key, sha1, { signal }))
        late.delete(sha1)
        removeFromMissing(record, new Set([sha1]))
      }
      const getting = forEachLimited([...late], DOWNLOADS_AT_ONCE, (sha1) =>
        get(sha1).catch((error) => {
          if (isStoreError(error) && error.code === 'not-found') absent.add(sha1)
        }),
      )
      await Promise.race([getting, rejectOnAbort(signal)]).catch(() => {})
    }
    // queue the images that didn't arrive in time, except for images that the service doesn't have
    const rest = [...late].filter((id) => !absent.has(id))
    if (rest.length > 0) void this.#downloadAvailable(fileKey, rest)
  }
}

type Waiting = Pick<LinkRecord, 'images'> | null

/** Adds images to a file's list of missing ones. Returns whether any of them is new there. */
function addToMissing(record: Waiting, ids: Iterable<string>): boolean {
  if (!record) return false
  const known = record.images?.length ?? 0
  const all = new Set([...(record.images ?? []), ...ids])
  if (all.size > known) record.images = [...all]
  return all.size > known
}

/** Removes images from a file's list of missing ones. Returns whether any of them was there. */
function removeFromMissing(record: Waiting, ids: ReadonlySet<string>): boolean {
  if (!record?.images) return false
  const known = record.images.length
  record.images = record.images.filter((id) => !ids.has(id))
  const left = record.images.length
  if (left === 0) delete record.images
  return left < known
}
