/**
 * Functions that load data and run actions that may fail. All pages use them, so that errors look the same everywhere.
 */
import { type Dispatch, type SetStateAction, useCallback, useEffect, useRef, useState } from 'react'
import { t } from '../shared/i18n/index.ts'
import { errorMessageForUsers, isStoreError } from '../shared/store/index.ts'
import { type AccessRule, parseAccessRule } from './account/access-rule.ts'
import { showToast } from './design/index.ts'

/** Converts an error to the message that the user sees. */
export const errorMessageOf = (reason: unknown): string =>
  errorMessageForUsers(typeof reason === 'string' ? { message: reason } : reason) ??
  t('Something went wrong. Try again.')

/**
 * Returns the organisation's rule that caused a failure, such as required two-factor login. Returns null if the failure
 * has another cause.
 */
export const accessRuleFromError = (reason: unknown): AccessRule | null =>
  isStoreError(reason)
    ? parseAccessRule((reason.detail as { gate?: unknown } | null | undefined)?.gate)
    : null

export interface LoadedData<T> {
  /** The last result. It stays available while newer data is being read. */
  data: T | undefined
  error: string | null
  gate: AccessRule | null
  setData: Dispatch<SetStateAction<T | undefined>>
  load: () => void
}

const NO_FAILURE = { error: null, gate: null }

/**
 * Loads data for a component. Loads it again when a value in `dependencies` or `reloadTrigger` changes, or when `load`
 * is called. If loading fails, the last result stays available, unless `dependencies` have changed: it then belongs to
 * the old values and is removed.
 */
export function useLoadedData<T>(
  loadData: () => Promise<T>,
  dependencies: readonly unknown[] = [],
  reloadTrigger?: unknown,
): LoadedData<T> {
  const [data, setData] = useState<T>()
  const [failure, setFailure] = useState<Pick<LoadedData<T>, 'error' | 'gate'>>(NO_FAILURE)
  const [turn, setTurn] = useState(0)
  const load = useCallback(() => setTurn((last) => last + 1), [])
  const shown = useRef(dependencies)
  useEffect(() => {
    let isWanted = true
    loadData().then(
      (found) => {
        if (!isWanted) return
        shown.current = dependencies
        setData(() => found)
        setFailure(NO_FAILURE)
      },
      (reason: unknown) => {
        if (!isWanted) return
        if (dependencies.some((each, i) => !Object.is(each, shown.current[i]))) setData(undefined)
        setFailure({ error: errorMessageOf(reason), gate: accessRuleFromError(reason) })
      },
    )
    return () => {
      isWanted = false
    }
    // `loadData` isn't a dependency: callers pass a new function with every render, which would load the data each time
  }, [turn, reloadTrigger, ...dependencies])
  return { data, ...failure, setData, load }
}

interface FailureOptions {
  /** Builds the complete error message from the reason for the failure. */
  as?: (error: string) => string
  tell?: (message: string, reason: unknown) => void
  /**
   * Called instead of `tell` if one of the organisation's rules forbids the action. Shows the user how to meet the
   * rule.
   */
  gate?: (gate: AccessRule) => void
}

const showErrorToast = (message: string) => void showToast({ kind: 'error', message })

/** Runs an action that the user has started. If it fails, tells the user why and returns null. */
export async function runOrShowError<T>(
  task: () => Promise<T>,
  { as = (error) => error, tell = showErrorToast, gate }: FailureOptions = {},
): Promise<{ value: T } | null> {
  try {
    return { value: await task() }
  } catch (reason) {
    const way = gate && accessRuleFromError(reason)
    if (way) gate(way)
    else tell(as(errorMessageOf(reason)), reason)
    return null
  }
}
