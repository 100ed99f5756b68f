import { readDeviceObject, writeDeviceObject } from '../../../device-storage.ts'

/**
 * How often and how recently the user has run each action. The keys are the English names of the actions in lower case.
 */
export type Frecency = ReadonlyMap<string, { timestamps: readonly number[]; count: number }>

/** The maximum number of run times that are saved for one action. */
export const MAX_TIMESTAMPS = 10
/** The maximum number of actions in the history. */
export const MAX_ACTIONS = 100
const FRECENCY_KEY = 'mirelo.actionRuns'

const frecencyKey = (label: string): string => label.trim().toLowerCase()

export function loadFrecency(): Frecency {
  const runs = new Map<string, { timestamps: number[]; count: number }>()
  for (const [label, value] of Object.entries(readDeviceObject(FRECENCY_KEY))) {
    const { timestamps, count } = (value ?? {}) as Record<string, unknown>
    if (!Array.isArray(timestamps) || typeof count !== 'number') continue
    const times = timestamps.filter((time): time is number => typeof time === 'number')
    runs.set(label, { timestamps: times.slice(0, MAX_TIMESTAMPS), count })
  }
  return runs
}

export const saveFrecency = (history: Frecency): boolean =>
  writeDeviceObject(FRECENCY_KEY, Object.fromEntries(history))

/**
 * Returns the history with one more run of an action. Actions that haven't been used for the longest time are dropped.
 */
export function addRun(history: Frecency, label: string, now: number): Frecency {
  const key = frecencyKey(label)
  const { timestamps, count } = history.get(key) ?? { timestamps: [], count: 0 }
  const next = new Map(history)
  next.set(key, { timestamps: [now, ...timestamps].slice(0, MAX_TIMESTAMPS), count: count + 1 })
  const newest = [...next].sort(([, a], [, b]) => (b.timestamps[0] ?? 0) - (a.timestamps[0] ?? 0))
  return new Map(newest.slice(0, MAX_ACTIONS))
}

const HOUR = 3_600_000
/**
 * The weight of a run by its age. Each entry contains the maximum age in ms and the weight. The first entry that fits
 * applies.
 */
const RUN_WEIGHT_BY_AGE = [
  [4 * HOUR, 1],
  [24 * HOUR, 0.7],
  [7 * 24 * HOUR, 0.5],
  [30 * 24 * HOUR, 0.2],
  [Number.POSITIVE_INFINITY, 0.05],
] as const

/** Returns how often and how recently an action was used, from 0 for never to almost 1. */
export function frecencyScore(history: Frecency, label: string, now: number): number {
  const { timestamps = [] } = history.get(frecencyKey(label)) ?? {}
  const sum = timestamps.reduce(
    (all, time) => all + (RUN_WEIGHT_BY_AGE.find(([age]) => now - time <= age)?.[1] ?? 0),
    0,
  )
  return sum / (sum + 3)
}

const RECENTS_KEY = 'mirelo.recentActions'
const MAX_RECENT_ACTIONS = 6

/** Returns the ids of the last actions that the user has run, most recent first. */
export function recentActions(): string[] {
  const { ids } = readDeviceObject(RECENTS_KEY)
  return Array.isArray(ids) ? ids.filter((id): id is string => typeof id === 'string') : []
}

export const saveRecentAction = (id: string): boolean =>
  writeDeviceObject(RECENTS_KEY, {
    ids: [id, ...recentActions().filter((other) => other !== id)].slice(0, MAX_RECENT_ACTIONS),
  })
