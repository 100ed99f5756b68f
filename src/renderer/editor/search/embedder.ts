import type { EnginePixels } from '../../../../engine/index.ts'
import type { EmbedRequest } from '../../models/embedding.ts'
import { WorkerLine } from '../../models/line.ts'
import { editorBridge } from '../route/adoption.ts'
import { searchModels } from './models.ts'

export interface Embedder {
  image(image: EnginePixels): Promise<Float32Array>
  /** A text in the space of the pictures. */
  clipText(text: string): Promise<Float32Array>
  text(text: string): Promise<Float32Array>
}

const IDLE_MS = 60_000

/** Asks the worker that holds the models; it goes when nobody has asked for a while. */
class WorkerEmbedder implements Embedder {
  readonly #line: WorkerLine<EmbedRequest, Float32Array>
  #end = new AbortController()

  constructor(start: () => Worker) {
    this.#line = new WorkerLine(start, { idleMs: IDLE_MS, gone: 'The visual search worker stopped' })
  }

  image({ width, height, pixels }: EnginePixels): Promise<Float32Array> {
    const copy = pixels.slice()
    return this.#ask({ op: 'image', image: { width, height, pixels: copy } }, [copy.buffer])
  }

  clipText(text: string): Promise<Float32Array> {
    return this.#ask({ op: 'clipText', text })
  }

  text(text: string): Promise<Float32Array> {
    return this.#ask({ op: 'text', text })
  }

  #ask(request: EmbedRequest, transfer: Transferable[] = []) {
    return this.#line.ask(request, { transfer, signal: this.#end.signal })
  }

  /** Files of the models changed: what the worker has loaded, or couldn't load, is old. */
  renew(): void {
    this.#line.renew()
  }

  dispose(): void {
    this.#end.abort(new Error('Visual search stopped'))
    this.#end = new AbortController()
    this.#line.stop()
  }
}

let own: WorkerEmbedder | null = null

/** The page's one embedder; null as long as the models aren't on this computer. */
export async function readyEmbedder(): Promise<Embedder | null> {
  const api = editorBridge()?.ai ?? null
  if ((await searchModels(api)).state !== 'ready') return null
  if (!own) {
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
    own = made
  }
  return own
}
