import { keepSpareBuffer } from '../../../shared/export/image-encoding.ts'
import type { PageByPageOptions, UncompressedImage } from '../../../shared/export/render-export.ts'
import { listFetchedFiles } from '../../../shared/prefetched-files.ts'
import { WorkerClient } from '../../models/worker-line.ts'
import type { CompressedInThread, PictureToCompress } from '../../workers/compress.ts'

/** The maximum number of threads. Three of them compress images about as fast as the page draws them. */
const MAX_THREADS = 3

const startWorker = () =>
  new Worker(new URL('../../workers/compress.ts', import.meta.url), { type: 'module', name: 'Compress' })

/** Compresses the images of PDF files in background threads, which all files of an export share. */
export class CompressingThreads {
  readonly #threads: { line: WorkerClient<PictureToCompress, CompressedInThread>; waiting: number }[] = []

  readonly spare: ArrayBuffer[] = []

  readonly compress: PageByPageOptions['compress'] = async ({
    pixels,
    width,
    height,
    quality,
  }: UncompressedImage) => {
    const files = await listFetchedFiles()
    let thread = this.#threads.find(({ waiting }) => waiting === 0)
    const isNew = !thread && this.#threads.length < MAX_THREADS
    if (isNew) this.#threads.push((thread = { line: new WorkerClient(startWorker), waiting: 0 }))
    thread ??= this.#threads.reduce((least, each) => (each.waiting < least.waiting ? each : least))
    thread.waiting++
    try {
      const ask = { picture: { pixels, width, height, quality }, ...(isNew && { files }) }
      const { room, ...compressed } = await thread.line.ask(ask, { transfer: [pixels.buffer] })
      keepSpareBuffer(this.spare, room)
      return compressed
    } finally {
      thread.waiting--
    }
  }

  end() {
    for (const { line } of this.#threads) line.stop()
  }
}
