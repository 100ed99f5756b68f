/*
 * Suggests components whose meaning is close to typed text. The hook waits for a pause in typing,
 * gets an embedder and runs the query, then keeps the hits together with the key of the inputs
 * they belong to. That key decides both when to search again and whether stored hits may still be
 * shown.
 */
import { useEffect, useMemo, useState } from 'react'
import type { SearchHit, SearchRepository } from '../../../shared/store/index.ts'
import { getStoreClient } from '../../../store/page/index.ts'
import { type Embedder, readyEmbedder } from './embedder.ts'
import { runSearch } from './queries.ts'

const SIMILAR_LIMIT = 12
const TYPING_MS = 250

export interface ListedAsset {
  libraryKey: string
  nodeId: string
}
const keyOf = ({ libraryKey, nodeId }: ListedAsset) => `${libraryKey}/${nodeId}`

/** Components that mean the same as the words, without those that are listed or bear the name. */
export async function similarComponents(
  repo: Pick<SearchRepository, 'query'>,
  text: string,
  listed: readonly ListedAsset[],
  libraryKey: string | null,
  embedder: Embedder | null,
): Promise<SearchHit[]> {
  if (!embedder) return []
  const known = new Set(listed.map(keyOf))
  // Listed components may take up places in the result, so the limit grows by their number: with 5
  // listed, 17 hits are requested and 12 remain even if all 5 come back. Dropping exact hits can
  // still leave fewer.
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

/** Follows what is typed into a search of assets, once the typing stops. */
export function useSimilarComponents(
  query: string,
  listed: readonly ListedAsset[],
  libraryKey: string | null,
): SearchHit[] {
  const text = query.trim()
  // A new `listed` array with the same content gives the same string, so it doesn't restart the
  // timer.
  const key = useMemo(
    () => [text, libraryKey ?? '', ...listed.map(keyOf)].join('\n'),
    [text, libraryKey, listed],
  )
  const [found, setFound] = useState<{ key: string; hits: SearchHit[] } | null>(null)
  // the key says all that the search depends on
  useEffect(() => {
    if (!text) return
    // Clearing the timer can't stop a search that has already started, so this flag discards its
    // late result.
    let isOld = false
    const timer = setTimeout(() => {
      readyEmbedder()
        .then((embedder) => similarComponents(getStoreClient().search, text, listed, libraryKey, embedder))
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
  // Hits for earlier input are hidden at once, even before the new search has finished.
  return text && found?.key === key ? found.hits : NONE
}
