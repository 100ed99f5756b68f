import { normalizeForSearch } from '../../../shared/store/browse.ts'

/** After a pause of this many ms, the next character starts a new query. */
const QUERY_PAUSE_MS = 800

export interface Typeahead {
  /** Adds a typed character to the query, and returns the query. */
  (character: string): string
  /** Returns the characters typed so far; empty after a pause. */
  typed(): string
}

/**
 * Collects the characters that the user types while a list has the focus. Together they are a query, which finds an
 * item by the start of its name.
 */
export function createTypeaheadBuffer(): Typeahead {
  let query = ''
  let last = 0
  const typed = () => (performance.now() - last > QUERY_PAUSE_MS ? '' : query)
  const add = (character: string) => {
    query = typed() + character
    last = performance.now()
    return query
  }
  return Object.assign(add, { typed })
}

/** Whether a typed space belongs to an item's name, as in "Page 2". Otherwise Space chooses the highlighted item. */
export const isSpaceInName = (key: string, query: string, labels: readonly (string | null)[]): boolean =>
  key === ' ' && query !== '' && findTypeaheadMatch(labels, `${query} `, 0) >= 0

/**
 * Returns the index of the first label that starts with the query, or −1. Typing one letter repeatedly goes through all
 * labels that start with it; a longer query stays on the current label while it matches.
 */
export function findTypeaheadMatch(
  labels: readonly (string | null)[],
  query: string,
  currentIndex: number,
): number {
  const letters = [...query]
  const same = letters.every((letter) => letter === letters[0])
  const wanted = normalizeForSearch(same ? (letters[0] ?? '') : query)
  if (!wanted) return -1
  const start = same ? currentIndex + 1 : Math.max(0, currentIndex)
  for (let step = 0; step < labels.length; step++) {
    const index = (start + step) % labels.length
    const label = labels[index]
    if (label && normalizeForSearch(label.trim()).startsWith(wanted)) return index
  }
  return -1
}
