import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import type { Picture, PictureWork } from './work.ts'

export type { Picture, PictureWork } from './work.ts'

/** A picture that takes longer was made to hang us. */
const MOST_MS = 20_000
/** Its thread holds about 100 MB, and the next picture often follows soon. */
const IDLE_MS = 20_000

type Done = (picture: Picture | null) => void

/** Fits, cuts and encodes pictures on a thread of its own, where no window feels it. */
export class Pictures {
  readonly #entry: string
  readonly #waiting = new Map<number, Done>()
  #worker: Worker | null = null
  #idle: NodeJS.Timeout | undefined
  #count = 0

  constructor(resources: string) {
    this.#entry = join(resources, 'pictures.js')
  }

  /** Null for what is no picture: PNG, JPEG, WebP, GIF and TIFF are. */
  make(work: PictureWork): Promise<Picture | null> {
    clearTimeout(this.#idle)
    const worker = (this.#worker ??= this.#start())
    const id = ++this.#count
    return new Promise((done) => {
      const late = setTimeout(() => this.#end(worker), MOST_MS).unref()
      this.#waiting.set(id, (picture) => {
        clearTimeout(late)
        done(picture)
      })
      worker.postMessage({ id, ...work })
    })
  }

  #start(): Worker {
    const worker = new Worker(this.#entry)
    worker.unref()
    worker.on('message', ({ id, picture }: { id: number; picture: Picture | null }) => {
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
