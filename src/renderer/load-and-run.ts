/** Reads data and runs actions that may fail, so that all pages show failures in the same way. */
import { type Dispatch, type SetStateAction, useCallback, useEffect, useRef, useState } from 'react'
import { t } from '../shared/i18n/index.ts'
import { errorMessageForUsers, isStoreError } from '../shared/store/index.ts'
import { type AccessRule, parseAccessRule } from './account/access-rule.ts'
import { showToast } from './design/index.ts'

/** Returns the message that the user reads about a failure. */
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
 * Reads data when the component appears, when a value in `dependencies` or `reloadTrigger` changes, and when `load` is
 * called. `dependencies` says which data it is: if reading other data fails, the old data is removed; otherwise it
 * stays.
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
    // `loadData` isn't listed, because callers pass a new function with every render
  }, [turn, reloadTrigger, ...dependencies])
  return { data, ...failure, setData, load }
}

interface FailureOptions {
  /** Puts the reason of a failure into a complete sentence. */
  as?: (error: string) => string
  tell?: (message: string, reason: unknown) => void
  /** Called instead of `tell` if an organisation's rule refused the action, to show how the user can meet the rule. */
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
