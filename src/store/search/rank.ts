import { normalizeForSearch, type SearchHit, type SearchQuery } from '../../shared/store/index.ts'
import { compareNames } from '../../shared/text-rules.ts'
import { type IndexEntry, normalizeVector } from './entries.ts'
import { createTimeSlicer } from './time-slices.ts'

const DEFAULT_LIMIT = 50
const MAX_LIMIT = 200

/**
 * Limits for similarity. Results below `least` are dropped. The similarity between a text and an image is always rather
 * low, so it is stretched: `wordsFrom` is subtracted, and the rest is multiplied by `wordsTimes`.
 */
const SIMILARITY = { least: 0.25, wordsFrom: 0.15, wordsTimes: 3 }

/**
 * Rates how well a name matches the search text: 3 if they are equal, 2 if the name starts with the text, 1 if it
 * contains all of its words, and 0 otherwise.
 */
export function rateNameMatch(
  normalizedName: string,
  searchText: string,
  searchWords: readonly string[],
): number {
  if (!searchText) return 0
  if (normalizedName === searchText) return 3
  if (normalizedName.startsWith(searchText)) return 2
  return searchWords.every((word) => normalizedName.includes(word)) ? 1 : 0
}

function dotProduct(a: Float32Array, b: Float32Array | null): number {
  if (!b) return 0
  let sum = 0
  for (let i = 0; i < a.length; i++) sum += a[i]! * b[i]!
  return sum
}

/**
 * Returns a function that computes how similar an entry is to the query. It returns null if the query contains no
 * vector.
 */
function createSimilarityScorer({ clip, textVec }: SearchQuery): (entry: IndexEntry) => number | null {
  const picture = clip && normalizeVector(clip)
  const sentence = textVec && normalizeVector(textVec)
  if (sentence) {
    const { wordsFrom, wordsTimes } = SIMILARITY
    return (entry) => {
      const seen = picture ? (dotProduct(picture, entry.clip) - wordsFrom) * wordsTimes : 0
      return Math.max(dotProduct(sentence, entry.text), seen)
    }
  }
  return picture ? (entry) => dotProduct(picture, entry.clip) : () => null
}

interface Found {
  entry: IndexEntry
  tier: number
  score: number
}

const byRelevance = (a: Found, b: Found) =>
  b.tier - a.tier ||
  b.score - a.score ||
  compareNames(a.entry.doc.name, b.entry.doc.name) ||
  compareNames(a.entry.doc.nodeId, b.entry.doc.nodeId)

const byTime = (a: Found, b: Found) => b.entry.doc.modifiedAt - a.entry.doc.modifiedAt || b.score - a.score

/**
 * Returns the best results for a query. With `libraryFileKey`, the key of a library's file, only the assets of that
 * library are searched.
 */
export async function findBestMatches(
  entries: Iterable<IndexEntry>,
  query: SearchQuery,
  libraryFileKey?: string,
): Promise<Omit<SearchHit, 'libraryKey'>[]> {
  const { kinds, fileKey, sort } = query
  const limit = Math.min(MAX_LIMIT, Math.max(1, Math.floor(query.limit ?? DEFAULT_LIMIT) || DEFAULT_LIMIT))
  const wanted = normalizeForSearch(query.text ?? '').trim()
  const words = wanted.split(/\s+/)
  const score = createSimilarityScorer(query)
  const rest = createTimeSlicer()
  let found: Found[] = []
  for (const entry of entries) {
    const pause = rest()
    if (pause) await pause
    const { doc } = entry
    const isAsked =
      (!kinds || kinds.includes(doc.kind)) &&
      (!fileKey || doc.fileKey === fileKey) &&
      (!libraryFileKey || (doc.fileKey === libraryFileKey && doc.kind !== 'frame'))
    if (!isAsked) continue
    const tier = rateNameMatch(entry.key, wanted, words)
    const likeness = score(entry)
    if (tier === 0 && (likeness === null || likeness < SIMILARITY.least)) continue
    found.push({ entry, tier, score: likeness ?? 0 })
    // shorten the list regularly, because sorting a long one would block other work
    if (found.length >= limit * 4) found = found.sort(byRelevance).slice(0, limit)
  }
  found = found.sort(byRelevance).slice(0, limit)
  if (sort === 'modified') found.sort(byTime)
  return found.map(({ entry, tier, score }) => ({ doc: entry.doc, score, exact: tier > 0 }))
}
