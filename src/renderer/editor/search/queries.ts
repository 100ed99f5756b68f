import type { EnginePixels } from '../../../../engine/index.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { SearchHit, SearchKind, SearchQuery, SearchRepository } from '../../../shared/store/index.ts'
import type { Embedder } from './embedder.ts'
import { padToWhiteSquare } from './search-images.ts'

/** What the user searches for, and how the results are filtered and sorted. */
export interface SearchInput {
  text?: string
  /** An image to find similar designs. If it is set, `text` is ignored. */
  image?: EnginePixels
  kinds?: SearchKind[]
  libraryKey?: string
  fileKey?: string
  limit?: number
  sort?: SearchQuery['sort']
  /** The layer for which similar ones are searched. It is left out of the results. */
  exclude?: { fileKey: string; nodeId: string }
}

export interface SearchResults {
  hits: SearchHit[]
  /** Whether the search compared meaning or appearance with the models, not only text. */
  semantic: boolean
}

class NoModelsError extends Error {
  override readonly name = 'NoModelsError'
  constructor() {
    super(t('Download the models to search with an image.'))
  }
}

/** Converts what the user has entered to a query of the index, with vectors if the models are available. */
async function createQuery(
  { text: typed, image, kinds, libraryKey, fileKey, limit, sort = 'relevance' }: SearchInput,
  embedder: Embedder | null,
): Promise<{ query: SearchQuery; semantic: boolean }> {
  const base: SearchQuery = {
    sort,
    ...(kinds && { kinds }),
    ...(libraryKey && { libraryKey }),
    ...(fileKey && { fileKey }),
    ...(limit !== undefined && { limit }),
  }
  if (image) {
    if (!embedder) throw new NoModelsError()
    return { query: { ...base, clip: await embedder.image(padToWhiteSquare(image)) }, semantic: true }
  }
  const text = typed?.trim()
  if (!text) return { query: base, semantic: false }
  if (!embedder) return { query: { ...base, text }, semantic: false }
  const [clip, textVec] = await Promise.all([embedder.embedTextForImages(text), embedder.text(text)])
  return { query: { ...base, text, clip, textVec }, semantic: true }
}

/** Searches the index of designs and components. Without the models, only a search by text is possible. */
export async function runSearch(
  repo: Pick<SearchRepository, 'query'>,
  input: SearchInput,
  embedder: Embedder | null,
): Promise<SearchResults> {
  if (!input.image && !input.text?.trim()) return { hits: [], semantic: false }
  const { query, semantic } = await createQuery(input, embedder)
  const { exclude } = input
  const hits = await repo.query(query)
  const isExcluded = ({ doc }: SearchHit) => doc.fileKey === exclude?.fileKey && doc.nodeId === exclude.nodeId
  return { hits: hits.filter((hit) => !isExcluded(hit)), semantic }
}
