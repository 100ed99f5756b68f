import type { UploadEvent, UploadRecord } from '../../../shared/store/transfers.ts'
import type { TimeSource } from '../link-host.ts'
import { Speed } from './speed.ts'

/** Minimum time between two events that report only progress, in ms. */
const EVENT_EVERY = 100
/** How long a finished transfer stays in the list, in ms. */
const DONE_KEPT = 60_000

export interface Controls {
  retry?(): void
  cancel(): void
}

interface Entry {
  record: UploadRecord
  isShown: boolean
  controls: Controls | undefined
  speed: Speed
  toldAt: number
  /** When the transfer was done, by a clock that doesn't jump when the system time is changed. */
  doneAt: number
  cancelTelling: (() => void) | null
}

export interface NewTransfer {
  fileKey: string
  name: string
  destination?: string
  direction?: 'download'
  /** Whether the transfer is hidden unless something goes wrong, because the user hasn't started it. */
  quiet?: boolean
}

/** The list of all uploads and downloads between this device and the cloud, as it is shown to the user. */
export class TransferList {
  readonly #entries = new Map<string, Entry>()
  readonly #listeners = new Set<(event: UploadEvent) => void>()
  #count = 0

  constructor(
    private readonly time: TimeSource,
    /**
     * Whether a file belongs to another account than the signed-in one. Its transfers are then hidden. They may still
     * be in the list, because a transfer can fail after its user has logged out.
     */
    private readonly isForeign: (fileKey: string) => boolean = () => false,
  ) {}

  #isShown({ isShown, record }: Entry): boolean {
    return isShown && !this.isForeign(record.fileKey)
  }

  on(listener: (event: UploadEvent) => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  list(): UploadRecord[] {
    for (const [id, { record, doneAt }] of this.#entries)
      if (record.state === 'done' && !record.error && this.time.now() - doneAt > DONE_KEPT)
        this.#entries.delete(id)
    return [...this.#entries.values()].flatMap((entry) => (this.#isShown(entry) ? { ...entry.record } : []))
  }

  /** Returns the id of a file's unfinished transfer in this direction, or null. */
  unfinishedTransferOf(fileKey: string, direction?: 'download'): string | null {
    return this.#find(fileKey, direction, ({ state }) => state !== 'done')
  }

  #find(
    fileKey: string,
    direction: 'download' | undefined,
    isMeant: (record: UploadRecord) => boolean,
  ): string | null {
    for (const [id, { record }] of this.#entries)
      if (record.fileKey === fileKey && record.direction === direction && isMeant(record)) return id
    return null
  }

  get inFlight(): number {
    return [...this.#entries.values()].filter(({ record }) => !hasEnded(record)).length
  }

  /**
   * Adds a transfer to the list and returns its id. Each file has one entry for uploads and one for downloads, which is
   * reused if the transfer fails or starts again. A finished download's entry is reused, too, since images often arrive
   * in many small groups.
   */
  addOrRestart(
    { fileKey, name, destination = '', direction, quiet }: NewTransfer,
    controls?: Controls,
  ): string {
    const known = direction ? this.#find(fileKey, direction, () => true) : this.unfinishedTransferOf(fileKey)
    const old = known === null ? null : this.#entries.get(known)!
    const startedAt = Date.now()
    const id = known ?? `${direction ? 'dn' : 'up'}_${startedAt.toString(36)}_${(++this.#count).toString(36)}`
    const entry: Entry = old ?? {
      record: {
        id,
        fileKey,
        name,
        destination,
        bytesSent: 0,
        bytesTotal: 0,
        state: 'queued',
        startedAt,
        retryable: false,
      },
      isShown: !quiet,
      controls,
      speed: new Speed(),
      toldAt: Number.NEGATIVE_INFINITY,
      doneAt: 0,
      cancelTelling: null,
    }
    if (direction) entry.record.direction = direction
    entry.controls = controls ?? entry.controls
    entry.speed = new Speed()
    this.#entries.set(id, entry)
    this.#change(entry, {
      name: name || entry.record.name,
      destination: destination || entry.record.destination,
      bytesSent: 0,
      state: 'queued',
      retryable: entry.controls?.retry !== undefined,
      error: undefined,
      missingImages: undefined,
      attempt: undefined,
      endedAt: undefined,
      ...NO_SPEED,
    })
    return id
  }

  setDestination(id: string, destination: string): void {
    const entry = this.#entries.get(id)
    if (entry && destination && destination !== entry.record.destination) this.#change(entry, { destination })
  }

  setTotal(id: string, totalBytes: number): void {
    const entry = this.#entries.get(id)
    if (!entry) return
    const bytesTotal = Math.max(0, totalBytes)
    this.#change(entry, { bytesTotal, bytesSent: Math.min(entry.record.bytesSent, bytesTotal) })
  }

  setProgress(id: string, sentBytes: number): void {
    const entry = this.#entries.get(id)
    if (!entry || hasEnded(entry.record)) return
    const { bytesTotal, state } = entry.record
    const bytesSent = Math.min(Math.max(0, sentBytes), bytesTotal || Number.POSITIVE_INFINITY)
    const now = this.time.now()
    entry.speed.addSample(now, bytesSent)
    const speed = entry.speed.estimate(bytesTotal) ?? NO_SPEED
    const change = { bytesSent, state: 'uploading', attempt: undefined, ...speed } as const
    const wait = entry.toldAt + EVENT_EVERY - now
    if (state !== 'uploading' || wait <= 0) return this.#change(entry, change)
    changeRecord(entry.record, change)
    entry.cancelTelling ??= this.time.after(wait, () => this.#notifyOfEntry(entry))
  }

  markRetrying(id: string, attempt: number, bytesSent?: number): void {
    const entry = this.#entries.get(id)
    if (entry)
      this.#change(entry, { state: 'retrying', attempt, bytesSent: bytesSent ?? entry.record.bytesSent })
  }

  markDone(id: string, missingImages = 0): void {
    const entry = this.#entries.get(id)
    if (!entry) return
    entry.doneAt = this.time.now()
    const bytesSent = Math.max(entry.record.bytesSent, entry.record.bytesTotal)
    this.#change(entry, {
      ...ENDED,
      state: 'done',
      bytesSent,
      error: undefined,
      missingImages: missingImages || undefined,
      endedAt: Date.now(),
    })
  }

  /** Adds a message for the user to a file's upload, even if it was successful. */
  setErrorText(fileKey: string, text: string): void {
    const id = this.#find(fileKey, undefined, () => true)
    const entry = id && this.#entries.get(id)
    if (entry) this.#change(entry, { error: text })
  }

  markFailed(id: string, error: string): void {
    const entry = this.#entries.get(id)
    if (!entry) return
    entry.speed = new Speed()
    this.#change(entry, { ...ENDED, state: 'failed', error, endedAt: Date.now() })
  }

  remove(id: string): void {
    this.#entries.get(id)?.cancelTelling?.()
    if (this.#entries.delete(id)) this.#notifyListeners({ removed: id })
  }

  /** Removes the transfers of some files, including hidden ones. */
  removeForFiles(isMeant: (fileKey: string) => boolean): void {
    for (const [id, { record }] of [...this.#entries]) if (isMeant(record.fileKey)) this.remove(id)
  }

  retry(id: string): void {
    const entry = this.#entries.get(id)
    if (entry && entry.record.state !== 'done') entry.controls?.retry?.()
  }

  cancel(id: string): void {
    const entry = this.#entries.get(id)
    if (entry && entry.record.state !== 'done') entry.controls?.cancel()
  }

  close(): void {
    for (const entry of this.#entries.values()) entry.cancelTelling?.()
    this.#listeners.clear()
  }

  #change(entry: Entry, change: Partial<UploadRecord>): void {
    changeRecord(entry.record, change)
    const { state, missingImages, error } = entry.record
    if (state === 'retrying' || state === 'failed' || missingImages || error) entry.isShown = true
    this.#notifyOfEntry(entry)
  }

  #notifyOfEntry(entry: Entry): void {
    entry.cancelTelling?.()
    entry.cancelTelling = null
    entry.toldAt = this.time.now()
    if (this.#isShown(entry)) this.#notifyListeners({ upload: entry.record })
  }

  #notifyListeners(event: UploadEvent): void {
    for (const listener of [...this.#listeners]) {
      try {
        listener('upload' in event ? { upload: { ...event.upload } } : event)
      } catch {
        // ignore the error, so that the other listeners are still notified
      }
    }
  }
}

const NO_SPEED = { bytesPerSecond: undefined, secondsLeft: undefined }
const ENDED = { attempt: undefined, ...NO_SPEED }

const hasEnded = ({ state }: UploadRecord): boolean => state === 'done' || state === 'failed'

/** Changes a record. Undefined fields are deleted, because records are sent to other processes. */
function changeRecord(record: UploadRecord, change: Partial<UploadRecord>): void {
  Object.assign(record, change)
  for (const name of Object.keys(change) as (keyof UploadRecord)[])
    if (record[name] === undefined) delete record[name]
}
