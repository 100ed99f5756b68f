import { getBridge } from '../files/desktop.ts'
import type { FileBrowserModel, LocationHistory } from './browser.ts'
import { locationKey } from './locations.ts'

/** The file browser's state in one entry of the browser tab's history. */
interface HistoryEntry extends LocationHistory {
  /** Later entries have higher numbers, which shows whether the user went back or forward. */
  number: number
}

const historyEntryOf = (state: unknown): HistoryEntry | undefined =>
  (state as { home?: HistoryEntry } | null)?.home

const spaceAndLocationKey = ({ space, history, at }: LocationHistory) =>
  `${space} ${locationKey(history[at]!)}`

/**
 * Makes the Back and Forward buttons of a plain browser go through the locations that were visited in the file browser.
 * Back also leads from a file to the location where it was opened. Returns a function that ends this.
 */
export function syncWithBrowserHistory(browser: FileBrowserModel): () => void {
  if (getBridge()) return () => {}
  const before = historyEntryOf(history.state)
  let number = before?.number ?? 0
  if (before) browser.show(before)
  const note = (isNew: boolean) => {
    if (isNew) number++
    const { space, history: places, at } = browser.state
    const home: HistoryEntry = { number, space, history: places, at }
    if (isNew) history.pushState({ home }, '')
    else history.replaceState({ ...history.state, home }, '')
  }
  browser.tab = { saveLocation: note, go: (by) => history.go(by) }
  note(false)
  const onPop = ({ state }: PopStateEvent) => {
    const entry = historyEntryOf(state)
    if (!entry) return
    const by = entry.number - number
    number = entry.number
    // a cleared search leaves an entry with the same location behind, so skip that entry
    if (spaceAndLocationKey(entry) === spaceAndLocationKey(browser.state)) return history.go(Math.sign(by))
    const isOther = entry.space !== browser.state.space
    browser.show(entry)
    if (isOther) void browser.saveSpace()
  }
  addEventListener('popstate', onPop)
  return () => {
    removeEventListener('popstate', onPop)
    browser.tab = null
  }
}
