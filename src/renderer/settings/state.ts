import { useSyncExternalStore } from 'react'

export type SettingsTab = 'account' | 'notifications' | 'security' | 'ai' | 'agents' | 'operator'

interface SettingsState {
  open: boolean
  tab: SettingsTab
}

let state: SettingsState = { open: false, tab: 'account' }
const listeners = new Set<() => void>()

function set(next: SettingsState) {
  state = next
  for (const listener of listeners) listener()
}

export const openSettings = (tab: SettingsTab) => set({ open: true, tab })
export const setSettingsTab = (tab: SettingsTab) => set({ ...state, tab })
export const closeSettings = () => set({ ...state, open: false })

function subscribe(listener: () => void) {
  listeners.add(listener)
  return () => listeners.delete(listener)
}
export const useSettingsState = (): SettingsState => useSyncExternalStore(subscribe, () => state)
