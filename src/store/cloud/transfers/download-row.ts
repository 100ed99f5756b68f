import { t, tp } from '../../../shared/i18n/index.ts'
import type { Controls, TransferList } from './transfer-list.ts'

export interface DownloadFile {
  fileKey: string
  name: string
  /** The file's key at the service. */
  key: string
}

/** A file's entry in the list of transfers, while its images are being downloaded. */
export class DownloadEntry {
  /** Images that still have to be downloaded. */
  readonly left = new Set<string>()
  /** Images whose download has failed. */
  readonly failed = new Set<string>()
  readonly #sizes = new Map<string, number>()
  /** Total size of the images whose size is known, in bytes. */
  #known = 0
  /** Number of all images. */
  #count = 0
  /** Total size of the downloaded images, in bytes. */
  #landed = 0
  #id = ''

  constructor(
    readonly file: DownloadFile,
    private readonly tracker: TransferList,
    private readonly controls: Controls,
    /** Returns how many bytes have arrived of images that are being downloaded. */
    private readonly underWay: () => number,
  ) {
    this.addToTransferList()
  }

  /** Adds the entry to the list, or restarts it after a failure. */
  addToTransferList(): void {
    const { fileKey, name } = this.file
    const destination = t('Downloading images')
    this.#id = this.tracker.addOrRestart({ fileKey, name, destination, direction: 'download' }, this.controls)
  }

  addImage(sha1: string): void {
    if (this.left.has(sha1)) return
    this.left.add(sha1)
    if (!this.failed.delete(sha1)) this.#count++
  }

  /** Adds the sizes of images in bytes, as far as they are known. */
  addSizes(sizes: readonly (readonly [sha1: string, size: number])[]): void {
    const news = sizes.filter(([sha1, size]) => this.left.has(sha1) && !this.#sizes.has(sha1) && size >= 0)
    for (const [sha1, size] of news) this.#setSize(sha1, size)
    if (news.length > 0) this.reportEstimatedTotal()
  }

  #setSize(sha1: string, size: number): void {
    this.#known += size - (this.#sizes.get(sha1) ?? 0)
    this.#sizes.set(sha1, size)
  }

  reportEstimatedTotal(): void {
    const known = this.#known
    // assume that the other images have the average size
    const average = known / Math.max(1, this.#sizes.size)
    this.tracker.setTotal(this.#id, Math.round(known + (this.#count - this.#sizes.size) * average))
  }

  reportProgress(): void {
    const bytes = this.#landed + this.underWay()
    if (bytes > 0) this.tracker.setProgress(this.#id, bytes)
  }

  reportRetry(attempt: number): void {
    this.tracker.markRetrying(this.#id, attempt)
  }

  /** Notes that an image was downloaded, or that the service doesn't have it. */
  markDownloaded(sha1: string, size = this.#sizes.get(sha1) ?? 0): void {
    this.left.delete(sha1)
    this.#setSize(sha1, size)
    this.#landed += size
  }

  noteFailed(sha1: string): void {
    this.left.delete(sha1)
    this.failed.add(sha1)
  }

  /** Returns whether the file's downloads are still running, have failed or are done, and updates the entry. */
  finishIfComplete(isOffline: boolean): 'coming' | 'failed' | 'done' {
    if (this.left.size > 0) {
      this.reportProgress()
      return 'coming'
    }
    const { size } = this.failed
    if (size > 0) {
      const text = isOffline
        ? tp(
            size,
            '{n} image couldn’t download. Check your connection.',
            '{n} images couldn’t download. Check your connection.',
          )
        : tp(size, '{n} image couldn’t download.', '{n} images couldn’t download.')
      this.tracker.markFailed(this.#id, text)
      return 'failed'
    }
    this.reportEstimatedTotal()
    this.tracker.markDone(this.#id)
    return 'done'
  }
}
