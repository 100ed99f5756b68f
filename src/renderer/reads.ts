/** What pages read of things that may fail, and what they ask to be done: one way to show, word and pass a refusal. */
import { type Dispatch, type SetStateAction, useCallback, useEffect, useRef, useState } from 'react'
import { t } from '../shared/i18n/index.ts'
import { failureText, isStoreError } from '../shared/store/index.ts'
import { type AccessGate, readGate } from './account/read-gate.ts'
import { showToast } from './design/index.ts'

/** What people read of a failure. */
export const messageOf = (reason: unknown): string =>
  failureText(typeof reason === 'string' ? { message: reason } : reason) ??
  t('Something went wrong. Try again.')

/** What opens the way, where an organisation's rule refused it. */
export const gateOf = (reason: unknown): AccessGate | null =>
  isStoreError(reason) ? readGate((reason.detail as { gate?: unknown } | null | undefined)?.gate) : null

export interface Read<T> {
  /** The last answer, also while the next one is on its way. */
  data: T | undefined
  error: string | null
  gate: AccessGate | null
  setData: Dispatch<SetStateAction<T | undefined>>
  load: () => void
}

const FINE = { error: null, gate: null }

/**
 * Reads when it appears, whenever something else is asked for (`about`), and when the person or `again` says so. A
 * failure leaves what was read of the same thing.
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
    // `read` is written where it is used, and so another one with every render
  }, [turn, again, ...about])
  return { data, ...failure, setData, load }
}

interface Telling {
  /** The sentence around the reason. */
  as?: (error: string) => string
  tell?: (message: string, reason: unknown) => void
  /** Shows the way past an organisation's rule, where the refusal names one, in place of the sentence. */
  gate?: (gate: AccessGate) => void
}

const tellToast = (message: string) => void showToast({ kind: 'error', message })

/** Does what somebody asked for; null when it failed, which they have read by then. */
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
