/** Reads data and runs actions that may fail, so that all pages show failures in the same way. */
import { type Dispatch, type SetStateAction, useCallback, useEffect, useRef, useState } from 'react'
import { t } from '../shared/i18n/index.ts'
import { failureText, isStoreError } from '../shared/store/index.ts'
import { type AccessGate, readGate } from './account/read-gate.ts'
import { showToast } from './design/index.ts'

/** Returns the message that the user reads about a failure. */
export const messageOf = (reason: unknown): string =>
  failureText(typeof reason === 'string' ? { message: reason } : reason) ??
  t('Something went wrong. Try again.')

/**
 * Returns the organisation's rule that caused a failure, such as required two-factor login. Returns null if the failure
 * has another cause.
 */
export const gateOf = (reason: unknown): AccessGate | null =>
  isStoreError(reason) ? readGate((reason.detail as { gate?: unknown } | null | undefined)?.gate) : null

export interface Read<T> {
  /** The last result. It stays available while newer data is being read. */
  data: T | undefined
  error: string | null
  gate: AccessGate | null
  setData: Dispatch<SetStateAction<T | undefined>>
  load: () => void
}

const FINE = { error: null, gate: null }

/**
 * Reads data when the component appears, when a value in `about` or `again` changes, and when `load` is called. `about`
 * says which data it is: if reading other data fails, the old data is removed; otherwise it stays.
 */
export function useRead<T>(read: () => Promise<T>, about: readonly unknown[] = [], again?: unknown): Read<T> {
  const [data, setData] = useState<T>()
  const [failure, setFailure] = useState<Pick<Read<T>, 'error' | 'gate'>>(FINE)
  const [turn, setTurn] = useState(0)
  const load = useCallback(() => setTurn((last) => last + 1), [])
  const shown = useRef(about)
  useEffect(() => {
    let isWanted = true
    read().then(
      (found) => {
        if (!isWanted) return
        shown.current = about
        setData(() => found)
        setFailure(FINE)
      },
      (reason: unknown) => {
        if (!isWanted) return
        if (about.some((each, i) => !Object.is(each, shown.current[i]))) setData(undefined)
        setFailure({ error: messageOf(reason), gate: gateOf(reason) })
      },
    )
    return () => {
      isWanted = false
    }
    // `read` isn't listed, because callers pass a new function with every render
  }, [turn, again, ...about])
  return { data, ...failure, setData, load }
}

interface Telling {
  /** Puts the reason of a failure into a complete sentence. */
  as?: (error: string) => string
  tell?: (message: string, reason: unknown) => void
  /** Called instead of `tell` if an organisation's rule refused the action, to show how the user can meet the rule. */
  gate?: (gate: AccessGate) => void
}

const tellToast = (message: string) => void showToast({ kind: 'error', message })

/** Runs an action that the user has started. If it fails, tells the user why and returns null. */
export async function attempt<T>(
  step: () => Promise<T>,
  { as = (error) => error, tell = tellToast, gate }: Telling = {},
): Promise<{ value: T } | null> {
  try {
    return { value: await step() }
  } catch (reason) {
    const way = gate && gateOf(reason)
    if (way) gate(way)
    else tell(as(messageOf(reason)), reason)
    return null
  }
}
