/** Decides which tabs are unloaded to free memory, and which ones load at launch. */
import { HOME_TAB_ID } from '../../shared/tabs.ts'
import { findSplitPartner, type TabsState } from './state.ts'

/** A file tab may be unloaded once it hasn't been viewed for this long: two days. */
export const DISCARD_AFTER_MS = 48 * 60 * 60 * 1000
const DISCARD_MIN_TABS = 8
const DISCARD_KEEP_LOADED = 4
export const DISCARD_SWEEP_MS = 10 * 60 * 1000
export const DISCARD_IDLE_MS = 30 * 60 * 1000
const LOADED_AT_START = 3
const MB_PER_EDITOR = 256

/**
 * Returns how many editors may stay loaded at the same time, based on the device's memory. If there were more, the
 * system would end some of their processes.
 */
export const maxLoadedEditors = (memoryMb: number): number =>
  Math.max(DISCARD_KEEP_LOADED, Math.floor(memoryMb / MB_PER_EDITOR))

/**
 * Returns the ids of tabs to unload now, least recently viewed first. Pinned and visible tabs are never unloaded. At
 * least `DISCARD_KEEP_LOADED` tabs stay loaded.
 */
export function findTabsToUnload(state: TabsState, loadedTabIds: string[], now: number): string[] {
  if (state.tabs.length < DISCARD_MIN_TABS) return []
  const partner = findSplitPartner(state, state.active)
  const old = state.tabs
    .filter((tab) => loadedTabIds.includes(tab.id) && tab.kind === 'file' && !tab.pinned)
    .filter((tab) => tab.id !== state.active && tab !== partner)
    .filter((tab) => now - (tab.viewedAt ?? 0) > DISCARD_AFTER_MS)
    .sort((a, b) => (a.viewedAt ?? 0) - (b.viewedAt ?? 0))
  return old.slice(0, Math.max(0, loadedTabIds.length - DISCARD_KEEP_LOADED)).map((tab) => tab.id)
}

/** Returns the ids of file tabs to load in the background after launch, most recently viewed first. */
export function findTabsToLoadAtStart(state: TabsState, now: number): string[] {
  const front = state.active === HOME_TAB_ID ? 0 : 1
  return state.tabs
    .filter((tab) => tab.kind === 'file' && tab.id !== state.active)
    .filter((tab) => now - (tab.viewedAt ?? 0) <= DISCARD_AFTER_MS)
    .sort((a, b) => (b.viewedAt ?? 0) - (a.viewedAt ?? 0))
    .slice(0, LOADED_AT_START - front)
    .map((tab) => tab.id)
}
