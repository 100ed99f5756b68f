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

/** Named already; its calls fail as "unavailable". */
export const unbuilt = <M extends string>(
  ...methods: M[]
): Family<Record<M, (...args: unknown[]) => Promise<unknown>>, unknown> => ({
  methods: Object.fromEntries(methods.map((method) => [method, ONCE])),
})
