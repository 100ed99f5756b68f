import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import type { EncodedImage, ImageRequest } from './image-request.ts'

export type { EncodedImage, ImageRequest } from './image-request.ts'

/** Time limit for processing an image. An image that takes longer was probably crafted to block the application. */
const IMAGE_TIMEOUT_MS = 20_000
/** How long an idle worker thread is kept. It uses about 100 MB, but is often needed again soon for the next image. */
const IDLE_MS = 20_000

type Done = (picture: EncodedImage | null) => void

/** Resizes, crops and encodes images in a worker thread, so that the windows stay responsive. */
export class ImageProcessor {
  readonly #entry: string
  readonly #waiting = new Map<number, Done>()
  #worker: Worker | null = null
  #idle: NodeJS.Timeout | undefined
  #count = 0

  constructor(resources: string) {
    this.#entry = join(resources, 'pictures.js')
  }

  /** Processes one image. Returns null if the data isn't a PNG, JPEG, WebP, GIF or TIFF image. */
  make(imageRequest: ImageRequest): Promise<EncodedImage | null> {
    clearTimeout(this.#idle)
    const worker = (this.#worker ??= this.#start())
    const id = ++this.#count
    return new Promise((done) => {
      const late = setTimeout(() => this.#end(worker), IMAGE_TIMEOUT_MS).unref()
      this.#waiting.set(id, (picture) => {
        clearTimeout(late)
        done(picture)
      })
      worker.postMessage({ id, ...imageRequest })
    })
  }

  #start(): Worker {
    const worker = new Worker(this.#entry)
    worker.unref()
    worker.on('message', ({ id, picture }: { id: number; picture: EncodedImage | null }) => {
      this.#waiting.get(id)?.(picture)
      this.#waiting.delete(id)
      if (this.#waiting.size === 0) this.#idle = setTimeout(() => this.#end(worker), IDLE_MS).unref()
    })
    worker.on('error', (error) => {
      console.warn('[pictures]', error)
      this.#end(worker)
    })
    return worker
  }

  #end(worker: Worker): void {
    if (this.#worker !== worker) return
    this.#worker = null
    void worker.terminate()
    for (const done of this.#waiting.values()) done(null)
    this.#waiting.clear()
  }

  stop(): void {
    clearTimeout(this.#idle)
    if (this.#worker) this.#end(this.#worker)
  }
}
