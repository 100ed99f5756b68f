import { t, tp } from '../../../shared/i18n/index.ts'
import type { Controls, UploadTracker } from './tracker.ts'

export interface DownloadFile {
  fileKey: string
  name: string
  /** The file's room. */
  key: string
}

/** One file's images on their way here, as people see them. */
export class DownloadRow {
  readonly left = new Set<string>()
  readonly failed = new Set<string>()
  readonly #sizes = new Map<string, number>()
  /** The sum of those sizes. */
  #known = 0
  #count = 0
  #landed = 0
  #id = ''

  constructor(
    readonly file: DownloadFile,
    private readonly tracker: UploadTracker,
    private readonly controls: Controls,
    /** Bytes of its images that are coming right now. */
    private readonly underWay: () => number,
  ) {
    this.begin()
  }

  /** Opens the row again after a failure. */
  begin(): void {
    const { fileKey, name } = this.file
    const destination = t('Downloading images')
    this.#id = this.tracker.begin({ fileKey, name, destination, direction: 'download' }, this.controls)
  }

  expect(sha1: string): void {
    if (this.left.has(sha1)) return
    this.left.add(sha1)
    if (!this.failed.delete(sha1)) this.#count++
  }

  /** How large images are, as far as anybody says. */
  noteSizes(sizes: readonly (readonly [sha1: string, size: number])[]): void {
    const news = sizes.filter(([sha1, size]) => this.left.has(sha1) && !this.#sizes.has(sha1) && size >= 0)
    for (const [sha1, size] of news) this.#setSize(sha1, size)
    if (news.length > 0) this.tellTotal()
  }

  #setSize(sha1: string, size: number): void {
    this.#known += size - (this.#sizes.get(sha1) ?? 0)
    this.#sizes.set(sha1, size)
  }

  tellTotal(): void {
    const known = this.#known
    // the others are taken for as large as these
    const average = known / Math.max(1, this.#sizes.size)
    this.tracker.setTotal(this.#id, Math.round(known + (this.#count - this.#sizes.size) * average))
  }

  tellProgress(): void {
    const bytes = this.#landed + this.underWay()
    if (bytes > 0) this.tracker.progress(this.#id, bytes)
  }

  tellRetry(attempt: number): void {
    this.tracker.retrying(this.#id, attempt)
  }

  /** An image is here, or in no room. */
  landed(sha1: string, size = this.#sizes.get(sha1) ?? 0): void {
    this.left.delete(sha1)
    this.#setSize(sha1, size)
    this.#landed += size
  }

  fail(sha1: string): void {
    this.left.delete(sha1)
    this.failed.add(sha1)
  }

  /** Whether all is over, and whether well. */
  end(isOffline: boolean): 'coming' | 'failed' | 'done' {
    if (this.left.size > 0) {
      this.tellProgress()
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
      this.tracker.failed(this.#id, text)
      return 'failed'
    }
    this.tellTotal()
    this.tracker.done(this.#id)
    return 'done'
  }
}
