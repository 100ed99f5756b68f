/** Reads and idempotent writes: a client sends them again after the store restarted. */
export const AGAIN = 'again'
/** Also `files.append`, which has a rule of its own, by batch number. */
export const ONCE = 'once'
type Repeat = typeof AGAIN | typeof ONCE

export interface Family<Repository = unknown, Event = unknown> {
  methods: Readonly<Record<string, Repeat>>
  /** Types alone: nothing of them is there at run time. */
  of?: () => { repository: Repository; event: Event }
}
export const family = <Repository, Event = never>(
  methods: Record<keyof Repository & string, Repeat>,
): Family<Repository, Event> => ({ methods })
