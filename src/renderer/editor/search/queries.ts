import type { EnginePixels } from '../../../../engine/index.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { SearchHit, SearchKind, SearchQuery, SearchRepository } from '../../../shared/store/index.ts'
import type { Embedder } from './embedder.ts'
import { squareOnWhite } from './pictures.ts'

export interface SearchInput {
  text?: string
  /** Counts alone where both are given. */
  image?: EnginePixels
  kinds?: SearchKind[]
  libraryKey?: string
  fileKey?: string
  limit?: number
  sort?: SearchQuery['sort']
  /** The layer that the search began with: it needn't be found. */
  exclude?: { fileKey: string; nodeId: string }
}

export interface SearchAnswer {
  hits: SearchHit[]
  /** Found by likeness, not by names alone. */
  semantic: boolean
}

class NoModelsError extends Error {
  override readonly name = 'NoModelsError'
  constructor() {
    super(t('Download the models to search with an image.'))
  }
}

async function searchQuery(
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
    return { query: { ...base, clip: await embedder.image(squareOnWhite(image)) }, semantic: true }
  }
  const text = typed?.trim()
  if (!text) return { query: base, semantic: false }
  if (!embedder) return { query: { ...base, text }, semantic: false }
  const [clip, textVec] = await Promise.all([embedder.clipText(text), embedder.text(text)])
  return { query: { ...base, text, clip, textVec }, semantic: true }
}

export async function runSearch(
  repo: Pick<SearchRepository, 'query'>,
  input: SearchInput,
  embedder: Embedder | null,
): Promise<SearchAnswer> {
  if (!input.image && !input.text?.trim()) return { hits: [], semantic: false }
  const { query, semantic } = await searchQuery(input, embedder)
  const { exclude } = input
  const hits = await repo.query(query)
  const isExcluded = ({ doc }: SearchHit) => doc.fileKey === exclude?.fileKey && doc.nodeId === exclude.nodeId
  return { hits: hits.filter((hit) => !isExcluded(hit)), semantic }
}
