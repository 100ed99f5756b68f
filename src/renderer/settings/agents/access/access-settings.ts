import { useEffect, useSyncExternalStore } from 'react'
import type { AccessState } from '../../../../shared/agents/reach/access.ts'
import type { ReachCalls } from '../../../../shared/agents/reach/calls.ts'
import { Emitter } from '../../../../shared/store/index.ts'
import { errorMessageOf, runOrShowError } from '../../../load-and-run.ts'
import { getSetupApi } from '../service.ts'

interface AccessSettings {
  view: AccessState | null
  error: string | null
}

let value: AccessSettings = { view: null, error: null }
const changed = new Emitter<void>()
/**
 * Settles when all pending reads and changes of the agents' access settings are done. They run one after another, so
 * that each change starts from the latest settings.
 */
let pendingChanges: Promise<unknown> = Promise.resolve()

export const getAccessCalls = (): ReachCalls | undefined => getSetupApi()?.reach

function updateValue(next: AccessSettings) {
  value = next
  changed.emit()
}

export function reloadAccessSettings(): Promise<void> {
  const read = async () => {
    try {
      const view = await getAccessCalls()?.view()
      if (view) updateValue({ view, error: null })
    } catch (error) {
      updateValue({ ...value, error: errorMessageOf(error) })
    }
  }
  // queued like a change, so that a slow response can't overwrite a newer state
  const mine = pendingChanges.then(read)
  pendingChanges = mine
  return mine
}

/**
 * Returns what agents may access outside the open file, and updates when another tab or a chat changes it.
 */
export function useAccessSettings(): AccessSettings {
  useEffect(() => {
    void reloadAccessSettings()
    return getAccessCalls()?.onChange(() => void reloadAccessSettings())
  }, [])
  return useSyncExternalStore(
    (listener) => changed.on(listener),
    () => value,
  )
}

/**
 * Changes what agents may access: `step` gets the latest settings and returns the new ones. Resolves to false if it
 * failed; the user has then seen the error.
 */
export function changeAccessSettings(
  step: (calls: ReachCalls, now: AccessState) => Promise<AccessState>,
): Promise<boolean> {
  const change = async () => {
    const calls = getAccessCalls()
    if (!calls) return false
    const done = await runOrShowError(async () => step(calls, value.view ?? (await calls.view())))
    if (done) updateValue({ view: done.value, error: null })
    return Boolean(done)
  }
  const mine = pendingChanges.then(change)
  pendingChanges = mine
  return mine
}
