import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import {
  type AiCatalogue,
  type AiModel,
  type AiModelInfo,
  type AiModelState,
  hasChecksums,
  totalModelBytes,
} from '../../../shared/ai/models.ts'
import { t } from '../../../shared/i18n/index.ts'
import { DamagedFile, downloadFile, fileSizeOf } from './download.ts'

/** Minimum time between two reports of a download's progress, in ms. */
const PROGRESS_INTERVAL_MS = 100

export interface ModelStoreOptions {
  /** Folder with a subfolder for each model. */
  folder: string
  /** Returns the list of models. Called when it is needed for the first time. */
  catalogue: () => Promise<AiCatalogue>
  tell: (state: AiModelState) => void
  fetch?: typeof fetch
}

interface Running {
  stop: AbortController
  received: number
  ended: Promise<AiModelState>
}

/**
 * The AI models on this device. A file gets its final name only after it was verified, so a file of the right size is
 * complete.
 */
export class ModelStore {
  readonly #options: ModelStoreOptions
  #catalogue: Promise<AiCatalogue> | null = null
  readonly #running = new Map<string, Running>()
  readonly #errors = new Map<string, string>()

  constructor(options: ModelStoreOptions) {
    this.#options = options
  }

  /** Returns the list of models. If that fails, the next call tries again. */
  #read(): Promise<AiCatalogue> {
    if (!this.#catalogue) {
      const read = this.#options.catalogue()
      read.catch(() => {
        if (this.#catalogue === read) this.#catalogue = null
      })
      this.#catalogue = read
    }
    return this.#catalogue
  }

  async list(): Promise<{ info: AiModelInfo[]; state: AiModelState[] }> {
    const { models } = await this.#read()
    return {
      info: models.map((model) => ({ ...model, bytes: totalModelBytes(model) })),
      state: await Promise.all(models.map((model) => this.#state(model))),
    }
  }

  /** Returns the path of a model's file. Null if the model isn't completely downloaded or has no such file. */
  async findFilePath(modelId: string, relativePath: string): Promise<string | null> {
    const { models } = await this.#read()
    const model = models.find((one) => one.id === modelId)
    if (!model?.files.some((file) => file.path === relativePath)) return null
    return (await this.#isComplete(model)) ? join(this.#options.folder, modelId, relativePath) : null
  }

  /** Downloads a model and returns its state. A failed download doesn't throw: the state contains the error. */
  async download(id: string): Promise<AiModelState> {
    const running = this.#running.get(id)
    if (running) return running.ended
    const { hub, models } = await this.#read()
    const model = models.find((one) => one.id === id)
    if (!model || !hasChecksums(model)) {
      const error = t("This model isn't available.")
      return { id, state: 'error', bytes: model ? totalModelBytes(model) : 0, error }
    }
    // another call may have started the download while the list was read
    return (this.#running.get(id) ?? this.#startDownload(model, hub)).ended
  }

  #startDownload(model: AiModel, hub: string): Running {
    const { id } = model
    const running: Running = {
      stop: new AbortController(),
      received: 0,
      ended: Promise.resolve().then(async () => {
        this.#errors.delete(id)
        try {
          await this.#downloadFiles(model, hub, running)
        } catch (error) {
          if (!running.stop.signal.aborted) {
            console.warn(`[models] ${id}:`, error)
            this.#errors.set(id, explainError(error, model))
          }
        }
        this.#running.delete(id)
        const state = await this.#state(model)
        this.#options.tell(state)
        return state
      }),
    }
    this.#running.set(id, running)
    return running
  }

  async #downloadFiles(model: AiModel, hub: string, running: Running) {
    const { id, repo, revision, files } = model
    let before = 0
    let toldAt = 0
    const progress = (received: number) => {
      running.received = before + received
      if (performance.now() - toldAt < PROGRESS_INTERVAL_MS) return
      toldAt = performance.now()
      this.#options.tell(this.#downloadingState(model, running))
    }
    progress(0)
    for (const file of files) {
      const path = join(this.#options.folder, id, file.path)
      if ((await fileSizeOf(path)) !== file.size)
        await downloadFile(`${hub}/${repo}/resolve/${revision}/${file.path}`, file, path, {
          signal: running.stop.signal,
          onBytes: progress,
          fetch: this.#options.fetch ?? fetch,
        })
      before += file.size
    }
  }

  async cancelDownload(id: string): Promise<void> {
    const running = this.#running.get(id)
    running?.stop.abort()
    await running?.ended
  }

  async remove(id: string): Promise<void> {
    const { models } = await this.#read()
    const model = models.find((one) => one.id === id)
    if (!model) return
    await this.cancelDownload(id)
    this.#errors.delete(id)
    await rm(join(this.#options.folder, id), { recursive: true, force: true })
    this.#options.tell(await this.#state(model))
  }

  /** Stops all downloads when the application ends. They can be resumed later. */
  end() {
    for (const { stop } of this.#running.values()) stop.abort()
  }

  async #isComplete({ id, files }: AiModel): Promise<boolean> {
    const sizes = files.map(({ path }) => fileSizeOf(join(this.#options.folder, id, path)))
    return (await Promise.all(sizes)).every((size, at) => size === files[at]!.size)
  }

  #downloadingState(model: AiModel, { received }: Running): AiModelState {
    return { id: model.id, state: 'downloading', bytes: totalModelBytes(model), received }
  }

  async #state(model: AiModel): Promise<AiModelState> {
    const { id } = model
    const running = this.#running.get(id)
    if (running) return this.#downloadingState(model, running)
    const bytes = totalModelBytes(model)
    if (await this.#isComplete(model)) return { id, state: 'ready', bytes }
    const error = this.#errors.get(id)
    return error ? { id, state: 'error', bytes, error } : { id, state: 'absent', bytes }
  }
}

function explainError(error: unknown, { label }: AiModel): string {
  if (error instanceof DamagedFile) return t('{model} arrived damaged. Try again.', { model: label })
  const code = (error as NodeJS.ErrnoException)?.code
  if (code === 'ENOSPC' || code === 'EDQUOT')
    return t("There isn't enough room on this disk for {model}.", { model: label })
  return t("{model} couldn't be downloaded. Check your connection and try again.", { model: label })
}
