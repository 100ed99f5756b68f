/*
 * Keeps the state of the settings dialog outside React, so that code other than components can
 * open, switch or close it too. Each change replaces the state object and then notifies the
 * subscribed components.
 */
import { useSyncExternalStore } from 'react'

export type SettingsTab = 'account' | 'notifications' | 'security' | 'ai' | 'agents' | 'operator'

interface SettingsState {
  open: boolean
  tab: SettingsTab
}

let state: SettingsState = { open: false, tab: 'account' }
const listeners = new Set<() => void>()

/**
 * Needs a new object each time: useSyncExternalStore compares snapshots by identity and would miss
 * a mutation.
 */
function updateState(next: SettingsState) {
  state = next
  for (const listener of listeners) listener()
}

export const openSettings = (tab: SettingsTab) => updateState({ open: true, tab })
export const setSettingsTab = (tab: SettingsTab) => updateState({ ...state, tab })
export const closeSettings = () => updateState({ ...state, open: false })

function subscribe(listener: () => void) {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
export const useSettingsState = (): SettingsState => useSyncExternalStore(subscribe, () => state)
