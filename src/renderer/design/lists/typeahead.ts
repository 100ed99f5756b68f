import { searchKey } from '../../../shared/store/browse.ts'

/** A pause of this many ms starts a new query. */
const PAUSE = 800

/** Collects typed characters into a query. */
export function createTypeahead(): (character: string) => string {
  let query = ''
  let last = 0
  return (character) => {
    const now = performance.now()
    query = now - last > PAUSE ? character : query + character
    last = now
    return query
  }
}

/**
 * The index of the first label that begins with the query, −1 when none does. One letter looks behind the
 * current item, so that pressing it again walks on; a longer query stays while it still matches.
 */
export function typeahead(labels: readonly (string | null)[], query: string, current: number): number {
  const letters = [...query]
  const same = letters.every((letter) => letter === letters[0])
  const wanted = searchKey(same ? (letters[0] ?? '') : query)
  if (!wanted) return -1
  const start = same ? current + 1 : Math.max(0, current)
  for (let step = 0; step < labels.length; step++) {
    const index = (start + step) % labels.length
    const label = labels[index]
    if (label && searchKey(label.trim()).startsWith(wanted)) return index
  }
  return -1
}
