import type { TimeSource } from '../link-host.ts'

/** Minimum time between two uploads of a file's thumbnail, in ms. */
const UPLOAD_INTERVAL = 60_000

/** Uploads the thumbnail of a file at most once a minute, because it changes with every edit. */
export class ThumbnailUploads {
  readonly #sentAt = new Map<string, number>()
  readonly #planned = new Map<string, () => void>()

  constructor(
    private readonly time: TimeSource,
    private readonly send: (fileKey: string) => unknown,
  ) {}

  planUpload(fileKey: string): void {
    if (this.#planned.has(fileKey)) return
    const now = this.time.now()
    const wait = Math.max(0, (this.#sentAt.get(fileKey) ?? Number.NEGATIVE_INFINITY) + UPLOAD_INTERVAL - now)
    const send = () => {
      this.#planned.delete(fileKey)
      this.#sentAt.set(fileKey, this.time.now())
      this.send(fileKey)
    }
    this.#planned.set(fileKey, this.time.after(wait, send))
  }

  close(): void {
    for (const cancel of this.#planned.values()) cancel()
    this.#planned.clear()
  }
}
