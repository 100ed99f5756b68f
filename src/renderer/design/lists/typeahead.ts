import { searchKey } from '../../../shared/store/browse.ts'

/** A pause of this many ms starts a new query. */
const PAUSE = 800

export interface Typeahead {
  /** Adds a typed character to the query, and answers it. */
  (character: string): string
  /** What has been typed so far; empty after a pause. */
  typed(): string
}

/** Collects typed characters into a query. */
export function createTypeahead(): Typeahead {
  let query = ''
  let last = 0
  const typed = () => (performance.now() - last > PAUSE ? '' : query)
  const add = (character: string) => {
    query = typed() + character
    last = performance.now()
    return query
  }
  return Object.assign(add, { typed })
}

/** Whether a space goes on with a name that is being typed, as in "Page 2", where it chooses otherwise. */
export const isWithinName = (key: string, typed: string, labels: readonly (string | null)[]): boolean =>
  key === ' ' && typed !== '' && typeahead(labels, `${typed} `, 0) >= 0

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
