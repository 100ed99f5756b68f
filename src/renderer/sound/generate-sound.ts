import { RecipeError, type RenderedSound, type SoundRecipe } from '../../shared/sound/index.ts'

export interface GeneratedSound extends RenderedSound {
  /** The sound as the contents of a WAV file. */
  wav: Uint8Array<ArrayBuffer>
}

export interface SoundRequest {
  id: number
  recipe: SoundRecipe
}
export type SoundReply = { id: number } & ({ sound: GeneratedSound } | { error: string; refused: boolean })

interface PendingSound {
  resolve: (sound: GeneratedSound) => void
  reject: (error: Error) => void
}

let worker: Worker | null = null
let nextId = 1
const waiting = new Map<number, PendingSound>()

/**
 * Generates a sound in a worker, so that the page stays responsive. Rejects with a `RecipeError` if the recipe is
 * invalid.
 */
export function generateSound(recipe: SoundRecipe): Promise<GeneratedSound> {
  return new Promise((resolve, reject) => {
    const id = nextId++
    waiting.set(id, { resolve, reject })
    try {
      getSoundWorker().postMessage({ id, recipe } satisfies SoundRequest)
    } catch (error) {
      waiting.delete(id)
      reject(error instanceof Error ? error : new Error(String(error)))
    }
  })
}

function getSoundWorker(): Worker {
  if (worker) return worker
  // the build finds workers only by this exact form of `new Worker(new URL(…))`
  const started = new Worker(new URL('../workers/sound.ts', import.meta.url), {
    type: 'module',
    name: 'Sound',
  })
  started.onmessage = ({ data }: MessageEvent<SoundReply>) => {
    const request = waiting.get(data.id)
    waiting.delete(data.id)
    if ('sound' in data) request?.resolve(data.sound)
    else request?.reject(data.refused ? new RecipeError(data.error) : new Error(data.error))
    // end the worker: sounds are rarely generated, and a long one leaves hundreds of megabytes in its memory
    if (waiting.size === 0) endWorker()
  }
  started.onerror = ({ message }) => {
    endWorker()
    for (const { reject } of waiting.values()) reject(new Error(message || 'The sound worker stopped.'))
    waiting.clear()
  }
  worker = started
  return started
}

function endWorker() {
  worker?.terminate()
  worker = null
}
