/**
 * Marks requests that can be repeated without harm: those that only read, and those with the same result when repeated.
 * Clients send them again if the store is restarted before it responds.
 */
export const REPEATABLE = 'again'
/**
 * Marks requests that must not be repeated. `files.append` is one of them, but has its own rule: the store recognises
 * batches of changes by their numbers.
 */
export const NOT_REPEATABLE = 'once'
type Repeatability = typeof REPEATABLE | typeof NOT_REPEATABLE

export interface Family<Repository = unknown, Event = unknown> {
  methods: Readonly<Record<string, Repeatability>>
  /** Carries the types of the repository and its events. The function doesn't exist at run time. */
  of?: () => { repository: Repository; event: Event }
}
export const family = <Repository, Event = never>(
  methods: Record<keyof Repository & string, Repeatability>,
): Family<Repository, Event> => ({ methods })
