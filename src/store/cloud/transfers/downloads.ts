import { COUNTS } from '../../../shared/cloud/limits.ts'
import { t } from '../../../shared/i18n/index.ts'
import { isStoreError, StoreError } from '../../../shared/store/index.ts'
import type { Log } from '../../log.ts'
import { type CloudClient, unreachableError } from '../client.ts'
import { type Delays, type Sleep, withRetry } from '../retry.ts'
import { sha1Hex } from '../schemas.ts'
import { DownloadEntry, type DownloadFile } from './download-row.ts'
import type { TransferList } from './transfer-list.ts'

export const DOWNLOADS_AT_ONCE = 4
export const DOWNLOAD_RETRY_DELAYS: Delays = [1000, 5000, 20_000]
/** If no data arrives for an image during this time, in ms, the service counts as unreachable. */
const SILENCE_TIMEOUT = 30_000

/** Priority of an image that an editor is waiting for. */
const PRIORITY_EDITOR = 0
/** Priority of images on the page that is visible when the file opens. */
const PRIORITY_FIRST_PAGE = 1
/** Priority of all other images. */
const PRIORITY_OTHERS = 2
type Priority = typeof PRIORITY_EDITOR | typeof PRIORITY_FIRST_PAGE | typeof PRIORITY_OTHERS

type Outcome = 'done' | 'skipped' | 'failed'

interface Job {
  sha1: string
  /** Keys at the service of the files from which the image can be downloaded. */
  keys: string[]
  priority: Priority
  /** Local keys of the files that need the image. */
  files: Set<string>
  isRunning: boolean
  /** Whether a user has uploaded the image since the current search for it began. */
  isNew: boolean
  received: number
  stop: AbortController
  /** Called when the download has ended. `isHere` says whether the image is now on this device. */
  waiters: ((isHere: boolean) => void)[]
}

export interface ImageStore {
  has(ids: string[]): Promise<boolean[]>
  put(bytes: Uint8Array): Promise<unknown>
  log: Log
}

export interface DownloadOptions {
  atOnce?: number
  retryDelays?: Delays
  sleep?: Sleep
  /** Called when all images of a file have been downloaded, except for images that the service doesn't have. */
  onDone?(fileKey: string): void
  /** Called when an image was downloaded, so that open editors can draw it. */
  onArrived?(sha1: string): void
}

/** Downloads the images of shared files in the background, beginning with the images that the user sees. */
export class ImageDownloads {
  readonly #jobs = new Map<string, Job>()
  /** The queued images, by priority. If a job has got a higher priority or is running, its old entry is skipped. */
  readonly #queues: string[][] = [[], [], []]
  readonly #rows = new Map<string, DownloadEntry>()
  readonly #idle: (() => void)[] = []
  #running = 0
  #closed = false

  constructor(
    private readonly client: CloudClient,
    private readonly tracker: TransferList,
    private readonly store: ImageStore,
    private readonly options: DownloadOptions = {},
  ) {}

  /** Queues those images of a file that aren't on this device, and returns them. */
  async queueMissingImages(
    file: DownloadFile,
    images: { first?: string[]; rest: string[] },
  ): Promise<string[]> {
    const first = new Set(images.first)
    const order = [...new Set([...first, ...images.rest])]
    const here = order.length > 0 ? await this.store.has(order) : []
    const missing = order.filter((_, i) => !here[i])
    if (this.#closed || missing.length === 0) return []
    const { fileKey, key } = file
    const known = this.#rows.get(fileKey)
    const row = known ?? this.#open(file)
    if (known && known.failed.size > 0) known.addToTransferList()
    for (const sha1 of missing) {
      row.addImage(sha1)
      this.#queue(sha1, key, fileKey, first.has(sha1) ? PRIORITY_FIRST_PAGE : PRIORITY_OTHERS)
    }
    row.reportEstimatedTotal()
    void this.#loadSizes(row, missing)
    this.#startDownloads()
    return missing
  }

  #open(file: DownloadFile): DownloadEntry {
    const { fileKey } = file
    const underWay = () => {
      let bytes = 0
      for (const job of this.#jobs.values())
        if (job.isRunning && job.files.has(fileKey)) bytes += job.received
      return bytes
    }
    const controls = { retry: () => this.retryFailedImages(fileKey), cancel() {} }
    const row = new DownloadEntry(file, this.tracker, controls, underWay)
    this.#rows.set(fileKey, row)
    return row
  }

  async #loadSizes(row: DownloadEntry, ids: string[]): Promise<void> {
    // ignore errors, since without the sizes only the estimated total is less accurate
    await this.sizesAtService(row.file.key, ids, (sizes) => row.addSizes(Object.entries(sizes))).catch(
      () => {},
    )
  }

  /**
   * Returns the sizes of a file's images in bytes. Images that the service doesn't have are left out. `onSome` receives
   * the sizes in parts.
   */
  async sizesAtService(
    key: string,
    ids: string[],
    onSome: (sizes: Record<string, number>) => void = () => {},
  ): Promise<Record<string, number>> {
    const all: Record<string, number> = {}
    for (let at = 0; at < ids.length; at += COUNTS.hashes) {
      const body = { sha1s: ids.slice(at, at + COUNTS.hashes) }
      const { sizes } = await this.client.call('POST /files/:key/blobs/sizes', { params: { key }, body })
      onSome(sizes)
      Object.assign(all, sizes)
    }
    return all
  }

  #queue(sha1: string, key: string, fileKey: string, priority: Priority): void {
    let job = this.#jobs.get(sha1)
    if (!job) {
      job = {
        sha1,
        keys: [],
        priority,
        files: new Set(),
        isRunning: false,
        isNew: false,
        received: 0,
        stop: new AbortController(),
        waiters: [],
      }
      this.#jobs.set(sha1, job)
      this.#queues[priority]!.push(sha1)
    } else if (!job.isRunning && priority < job.priority) {
      job.priority = priority
      this.#queues[priority]!.push(sha1)
    }
    job.files.add(fileKey)
    if (!job.keys.includes(key)) job.keys.push(key)
  }

  /**
   * Downloads an image at once, because an editor needs it. Resolves to whether that succeeded. Returns null if no file
   * is waiting for the image.
   */
  prioritizeDownload(sha1: string): Promise<boolean> | null {
    if (!this.#jobs.has(sha1) && !this.#closed)
      for (const row of this.#rows.values())
        if (row.failed.has(sha1)) {
          row.addToTransferList()
          row.addImage(sha1)
          this.#queue(sha1, row.file.key, row.file.fileKey, PRIORITY_EDITOR)
        }
    const job = this.#jobs.get(sha1)
    if (!job) return null
    if (!job.isRunning) {
      job.priority = PRIORITY_EDITOR
      this.#queues[PRIORITY_EDITOR]!.unshift(sha1)
    }
    const isHere = new Promise<boolean>((tell) => job.waiters.push(tell))
    this.#startDownloads()
    return isHere
  }

  /** Called when a user has uploaded an image. Returns false if it isn't being downloaded here. */
  markNewlyUploaded(sha1: string): boolean {
    const job = this.#jobs.get(sha1)
    if (job) job.isNew = true
    return job !== undefined
  }

  /** Tries again to download those images of a file that have failed. */
  retryFailedImages(fileKey: string): void {
    const row = this.#rows.get(fileKey)
    if (!row || row.failed.size === 0 || this.#closed) return
    row.addToTransferList()
    for (const sha1 of [...row.failed]) {
      row.addImage(sha1)
      this.#queue(sha1, row.file.key, fileKey, PRIORITY_OTHERS)
    }
    this.#startDownloads()
  }

  /** Returns the images that a file still lacks. */
  missingImagesOf(fileKey: string): string[] {
    const row = this.#rows.get(fileKey)
    return row ? [...row.left, ...row.failed] : []
  }

  /** Resolves when all downloads have ended. */
  whenIdle(): Promise<void> {
    return this.#jobs.size === 0 ? Promise.resolve() : new Promise((done) => this.#idle.push(done))
  }

  /** Cancels the downloads for some files, because another account has signed in and must not wait for them. */
  cancelFor(matchesFile: (fileKey: string) => boolean): void {
    for (const fileKey of [...this.#rows.keys()].filter(matchesFile)) this.#rows.delete(fileKey)
    for (const [sha1, job] of [...this.#jobs]) {
      if (![...job.files].some(matchesFile)) continue
      if (job.isRunning) this.#running--
      job.stop.abort()
      this.#end(job, sha1, false)
      // other files may need the same image
      for (const { file } of this.#rowsOf(job)) this.#queue(sha1, file.key, file.fileKey, job.priority)
    }
    this.#startDownloads()
  }

  /** Lets running downloads finish, but starts no new ones. */
  close(): void {
    this.#closed = true
    for (const [sha1, job] of this.#jobs) if (!job.isRunning) this.#end(job, sha1, false)
  }

  #end(job: Job, sha1: string, isHere: boolean): void {
    this.#jobs.delete(sha1)
    for (const tell of job.waiters) tell(isHere)
    if (this.#jobs.size === 0) for (const done of this.#idle.splice(0)) done()
  }

  #nextJob(): Job | null {
    for (const [priority, queue] of this.#queues.entries())
      for (let sha1 = queue.shift(); sha1 !== undefined; sha1 = queue.shift()) {
        const job = this.#jobs.get(sha1)
        if (job && !job.isRunning && job.priority === priority) return job
      }
    return null
  }

  #startDownloads(): void {
    while (!this.#closed && this.#running < (this.options.atOnce ?? DOWNLOADS_AT_ONCE)) {
      const job = this.#nextJob()
      if (!job) return
      job.isRunning = true
      this.#running++
      void this.#run(job).finally(() => {
        if (job.stop.signal.aborted) return
        this.#running--
        this.#startDownloads()
      })
    }
  }

  #rowsOf({ files }: Job): DownloadEntry[] {
    return [...files].flatMap((fileKey) => this.#rows.get(fileKey) ?? [])
  }

  async #run(job: Job): Promise<void> {
    const { sha1, stop } = job
    const { log } = this.store
    let outcome: Outcome = 'skipped'
    let isOffline = false
    // `job.keys` may grow during the loop, if another file needs the image, too
    for (let i = 0; outcome === 'skipped' && i < job.keys.length; i++) {
      job.isNew = false
      try {
        await this.#fetch(job, job.keys[i]!)
        outcome = 'done'
      } catch (error) {
        if (stop.signal.aborted) return
        if (isStoreError(error) && error.code === 'not-found') {
          if (job.isNew) i = -1
          continue
        }
        outcome = 'failed'
        isOffline = isStoreError(error) && error.code === 'offline'
        log('warn', `image ${sha1} didn't download`, error)
      }
    }
    if (outcome === 'skipped') log('warn', `image ${sha1} isn't in its room`)
    if (stop.signal.aborted) return
    const rows = this.#rowsOf(job)
    this.#end(job, sha1, outcome === 'done')
    if (outcome === 'done') this.options.onArrived?.(sha1)
    for (const row of rows) {
      if (outcome === 'failed') row.noteFailed(sha1)
      else row.markDownloaded(sha1, outcome === 'done' ? job.received : undefined)
      if (row.finishIfComplete(isOffline) !== 'done') continue
      this.#rows.delete(row.file.fileKey)
      this.options.onDone?.(row.file.fileKey)
    }
  }

  async #fetch(job: Job, key: string): Promise<void> {
    const { sha1, stop } = job
    const { retryDelays = DOWNLOAD_RETRY_DELAYS, sleep } = this.options
    const onReceived = (received: number, total: number | null) => {
      job.received = received
      for (const row of this.#rowsOf(job)) {
        if (total !== null) row.addSizes([[sha1, total]])
        row.reportProgress()
      }
    }
    const get = async () => {
      const bytes = await downloadImage(this.client, key, sha1, { signal: stop.signal, onReceived })
      await this.store.put(bytes)
      job.received = bytes.length
    }
    const onRetry = (attempt: number) => {
      for (const row of this.#rowsOf(job)) row.reportRetry(attempt)
    }
    await withRetry(retryDelays, get, onRetry, sleep)
  }
}

/** Downloads an image of a shared file and verifies its content. Throws if no data arrives for 30 s. */
export async function downloadImage(
  client: CloudClient,
  roomKey: string,
  sha1: string,
  {
    signal: given,
    onReceived,
  }: { signal?: AbortSignal; onReceived?: (received: number, total: number | null) => void } = {},
): Promise<Uint8Array> {
  const silent = new AbortController()
  const listen = () => setTimeout(() => silent.abort(), SILENCE_TIMEOUT)
  let alarm = listen()
  const hear = (received: number, total: number | null) => {
    clearTimeout(alarm)
    alarm = listen()
    onReceived?.(received, total)
  }
  const signal = given ? AbortSignal.any([given, silent.signal]) : silent.signal
  const asked = { params: { key: roomKey, sha1 }, signal }
  const { bytes } = await client
    .bytes('GET /files/:key/blobs/:sha1', asked, hear)
    .catch((error) => {
      throw silent.signal.aborted ? unreachableError() : error
    })
    .finally(() => clearTimeout(alarm))
  if ((await sha1Hex(bytes)) !== sha1) throw new StoreError('corrupt', t('This image arrived damaged'))
  return bytes
}
