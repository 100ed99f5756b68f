import type { EnginePixels } from '../../../../engine/index.ts'
import type { EmbedRequest } from '../../models/embedding.ts'
import { WorkerClient } from '../../models/worker-line.ts'
import { editorBridge } from '../route/spare-page.ts'
import { searchModelsState } from './search-models.ts'

/** Computes vectors with machine learning models. Similar images or texts have similar vectors. */
export interface Embedder {
  image(image: EnginePixels): Promise<Float32Array>
  /** Returns a vector that can be compared with those of images. */
  embedTextForImages(text: string): Promise<Float32Array>
  /** Returns a vector that can be compared with those of other texts. */
  text(text: string): Promise<Float32Array>
}

/** How long the worker keeps running without requests, in ms. */
const IDLE_MS = 60_000

/** Computes the vectors in a worker, which ends when it has had no requests for a while. */
class WorkerEmbedder implements Embedder {
  readonly #line: WorkerClient<EmbedRequest, Float32Array>
  #end = new AbortController()

  constructor(start: () => Worker) {
    this.#line = new WorkerClient(start, { idleMs: IDLE_MS, gone: 'The visual search worker stopped' })
  }

  image({ width, height, pixels }: EnginePixels): Promise<Float32Array> {
    const copy = pixels.slice()
    return this.#ask({ op: 'image', image: { width, height, pixels: copy } }, [copy.buffer])
  }

  embedTextForImages(text: string): Promise<Float32Array> {
    return this.#ask({ op: 'clipText', text })
  }

  text(text: string): Promise<Float32Array> {
    return this.#ask({ op: 'text', text })
  }

  #ask(request: EmbedRequest, transfer: Transferable[] = []) {
    return this.#line.ask(request, { transfer, signal: this.#end.signal })
  }

  /** Makes the next request start a new worker, because the files of the models have changed. */
  renew(): void {
    this.#line.restartAfterRequests()
  }

  dispose(): void {
    this.#end.abort(new Error('Visual search stopped'))
    this.#end = new AbortController()
    this.#line.stop()
  }
}

let pageEmbedder: WorkerEmbedder | null = null

/** Returns the page's only embedder, or null while the models aren't downloaded. */
export async function getEmbedder(): Promise<Embedder | null> {
  const api = editorBridge()?.ai ?? null
  if ((await searchModelsState(api)).state !== 'ready') return null
  if (!pageEmbedder) {
    const made = new WorkerEmbedder(
      () =>
        new Worker(new URL('../../workers/embed.ts', import.meta.url), {
          type: 'module',
          name: 'Visual search',
        }),
    )
    api?.onModelState(({ state }) => {
      if (state !== 'downloading') made.renew()
    })
    pageEmbedder = made
  }
  return pageEmbedder
}
