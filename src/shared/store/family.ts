/**
 * Marks requests that can safely be repeated, because they only read or because repeating them changes nothing. If the
 * store is restarted before it responds, clients send these requests again.
 */
export const REPEATABLE = 'again'
/**
 * Marks requests that must not be repeated. The only exception is `files.append`: clients may send it again, because
 * the store recognises batches that it already has by their numbers.
 */
export const NOT_REPEATABLE = 'once'
type Repeatability = typeof REPEATABLE | typeof NOT_REPEATABLE

export interface Family<Repository = unknown, Event = unknown> {
  methods: Readonly<Record<string, Repeatability>>
  /**
   * Only used by the type checker, to find the types of the repository and its events. The function doesn't exist at
   * run time.
   */
  of?: () => { repository: Repository; event: Event }
}
export const family = <Repository, Event = never>(
  methods: Record<keyof Repository & string, Repeatability>,
): Family<Repository, Event> => ({ methods })
