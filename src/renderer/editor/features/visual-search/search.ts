import type { EnginePixels } from '../../../../../engine/index.ts'
import { t } from '../../../../shared/i18n/index.ts'
import type { SearchHit, SearchQuery, SearchRepository } from '../../../../shared/store/index.ts'
import { Store } from '../../controller/store.ts'
import type { Embedder } from '../../search/embedder.ts'
import { runSearch, type SearchInput } from '../../search/queries.ts'
import {
  downloadSearchModels,
  type ModelCalls,
  SEARCH_MODELS,
  type SearchModelsState,
  searchModelsState,
} from '../../search/search-models.ts'
import { DRAWING_SIZE, type SearchSource } from '../../search/search-source.ts'

export interface QueryImage {
  pixels: EnginePixels
  label: string
  /** The layer that this image was drawn from. It is left out of the results. */
  origin?: { fileKey: string; nodeId: string }
}

export interface VisualSearchState {
  text: string
  /** If set, the search finds designs that look like this image, and ignores the text. */
  image: QueryImage | null
  /** The designs that were found. Null before the first search and after a failed one. */
  hits: readonly SearchHit[] | null
  semantic: boolean
  busy: boolean
  error: string | null
  sort: SearchQuery['sort']
  /** The key of the library file to search in. Empty to search all files. */
  library: string
  models: SearchModelsState | null
}

export interface VisualSearchServices {
  repo: Pick<SearchRepository, 'query'>
  embedder(): Promise<Embedder | null>
  models: ModelCalls | null
  /** Draws layers of the open file. Null if the file isn't stored in the workspace. */
  source: Pick<SearchSource, 'fileKey' | 'pixels'> | null
  decode(file: Blob): Promise<EnginePixels>
  /** Adds the next few designs of the open file to the search index. Resolves to true if more are left to add. */
  indexMoreDesigns(): Promise<boolean>
}

const MAX_RESULTS = 120
const TYPING_PAUSE_MS = 250

/** The state and actions of one visual search window: its query, its results and the searches that it runs. */
export class VisualSearch {
  readonly state = new Store<VisualSearchState>({
    text: '',
    image: null,
    hits: null,
    semantic: false,
    busy: false,
    error: null,
    sort: 'relevance',
    library: '',
    models: null,
  })
  readonly #parts: VisualSearchServices
  /** The number of the latest search. Results of earlier ones are ignored. */
  #latest = 0
  #typingTimer: ReturnType<typeof setTimeout> | undefined
  #closed = false

  constructor(parts: VisualSearchServices) {
    this.#parts = parts
  }

  async updateModels(): Promise<void> {
    this.state.set({ models: await searchModelsState(this.#parts.models) })
  }

  /**
   * Keeps `state.models` up to date when models are downloaded or removed, for example in the settings. Returns a
   * function that ends this.
   */
  watchModels(): () => void {
    void this.updateModels()
    const off = this.#parts.models?.onModelState(async ({ id, state }) => {
      if (!SEARCH_MODELS.includes(id)) return
      await this.updateModels()
      if (state === 'ready' && this.state.get().models?.state === 'ready') await this.search()
    })
    return off ?? (() => {})
  }

  searchTypedText(text: string): void {
    // Start a new search number, so that a pasted image that is still being decoded is ignored.
    this.#latest++
    this.state.set({ text, image: null, error: null })
    clearTimeout(this.#typingTimer)
    this.#typingTimer = setTimeout(() => void this.search(), TYPING_PAUSE_MS)
  }

  setFilters(to: Partial<Pick<VisualSearchState, 'sort' | 'library'>>): void {
    this.state.set(to)
    void this.search()
  }

  async search(): Promise<void> {
    clearTimeout(this.#typingTimer)
    const own = ++this.#latest
    const { text, image, sort, library } = this.state.get()
    if (!image && !text.trim()) return this.state.set({ hits: null, busy: false, error: null })
    this.state.set({ busy: true, error: null })
    const input: SearchInput = {
      ...(image ? { image: image.pixels, exclude: image.origin } : { text }),
      ...(library && { libraryKey: library }),
      sort,
      limit: MAX_RESULTS,
    }
    try {
      const answer = await runSearch(this.#parts.repo, input, await this.#parts.embedder())
      if (own === this.#latest) this.state.set({ ...answer, busy: false })
    } catch (error) {
      if (own === this.#latest) this.#fail((error as Error).message)
    }
  }

  #fail(error: string) {
    this.state.set({ hits: null, busy: false, error })
  }

  async #show(image: QueryImage): Promise<void> {
    this.state.set({ image, text: '' })
    await this.search()
  }

  /** Finds designs that look similar to a layer. */
  async searchSimilarTo(layer: { nodeId: string; name: string } | null): Promise<void> {
    const { source } = this.#parts
    if (!layer || !source) return this.#fail(t('Select a layer to find more like it.'))
    const { nodeId, name } = layer
    const own = ++this.#latest
    const pixels = await source.pixels(nodeId, DRAWING_SIZE, true)
    if (own !== this.#latest) return
    if (!pixels || pixels === 'busy') return this.#fail(t("The selection couldn't be drawn."))
    const origin = { fileKey: source.fileKey, nodeId }
    await this.#show({ pixels, label: name || t('Selection'), origin })
  }

  async searchByImage(file: Blob): Promise<void> {
    const own = ++this.#latest
    try {
      const pixels = await this.#parts.decode(file)
      if (own === this.#latest) await this.#show({ pixels, label: t('Pasted image') })
    } catch {
      if (own === this.#latest) this.#fail(t("The image couldn't be read."))
    }
  }

  async downloadModelsAndIndex(): Promise<void> {
    const { models, indexMoreDesigns } = this.#parts
    const known = this.state.get().models
    if (!models || !known || known.state === 'downloading') return
    const setModels = (state: SearchModelsState) => this.state.set({ models: state })
    setModels({ ...known, state: 'downloading', received: 0 })
    try {
      await downloadSearchModels(models, setModels)
      await this.updateModels()
    } catch (error) {
      return setModels({ ...known, state: 'error', error: (error as Error).message })
    }
    // Repeat the search with the new models, then add the open file to the index piece by piece.
    void this.search()
    const indexMore = () =>
      indexMoreDesigns().catch((error) => {
        console.warn('visual search: indexing failed', error)
        return false
      })
    for (let more = true; more && !this.#closed; ) {
      more = await indexMore()
      if (!this.#closed) void this.search()
    }
  }

  dispose(): void {
    this.#closed = true
    clearTimeout(this.#typingTimer)
    this.#latest++
  }
}
