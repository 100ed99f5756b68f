import { useEffect, useMemo, useState } from 'react'
import type { SearchHit, SearchRepository } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { type Embedder, getEmbedder } from './embedder.ts'
import { runSearch } from './queries.ts'

/** Maximum number of similar components to show. */
const SIMILAR_LIMIT = 12
/** How long the user must stop typing before the search starts, in ms. */
const TYPING_MS = 250

export interface ListedAsset {
  libraryKey: string
  nodeId: string
}
const keyOf = ({ libraryKey, nodeId }: ListedAsset) => `${libraryKey}/${nodeId}`

/**
 * Finds components whose meaning is similar to a text. Leaves out the components in `alreadyListed`, and components
 * that match by name.
 */
export async function findSimilarComponents(
  repo: Pick<SearchRepository, 'query'>,
  text: string,
  alreadyListed: readonly ListedAsset[],
  libraryKey: string | null,
  embedder: Embedder | null,
): Promise<SearchHit[]> {
  if (!embedder) return []
  const known = new Set(alreadyListed.map(keyOf))
  const { hits } = await runSearch(
    repo,
    {
      text,
      kinds: ['component', 'componentSet'],
      limit: SIMILAR_LIMIT + known.size,
      ...(libraryKey && { libraryKey }),
    },
    embedder,
  )
  const isKnown = ({ libraryKey, doc }: SearchHit) => known.has(keyOf({ libraryKey, nodeId: doc.nodeId }))
  return hits.filter((hit) => !hit.exact && !isKnown(hit)).slice(0, SIMILAR_LIMIT)
}

const NONE: SearchHit[] = []

/**
 * Returns components that are similar to what the user types into the search of the Assets panel. Searches only after a
 * pause in typing.
 */
export function useSimilarComponents(
  query: string,
  alreadyListed: readonly ListedAsset[],
  libraryKey: string | null,
): SearchHit[] {
  const text = query.trim()
  const key = useMemo(
    () => [text, libraryKey ?? '', ...alreadyListed.map(keyOf)].join('\n'),
    [text, libraryKey, alreadyListed],
  )
  const [found, setFound] = useState<{ key: string; hits: SearchHit[] } | null>(null)
  // `key` is the only dependency, because it contains everything that affects the search
  useEffect(() => {
    if (!text) return
    let isOld = false
    const timer = setTimeout(() => {
      getEmbedder()
        .then((embedder) =>
          findSimilarComponents(getStoreClient().search, text, alreadyListed, libraryKey, embedder),
        )
        .catch(() => NONE)
        .then((hits) => {
          if (!isOld) setFound({ key, hits })
        })
    }, TYPING_MS)
    return () => {
      isOld = true
      clearTimeout(timer)
    }
  }, [key])
  return text && found?.key === key ? found.hits : NONE
}
