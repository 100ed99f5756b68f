import { bridge } from '../files/desktop.ts'
import type { Browser, Places } from './browser.ts'
import { locationKey } from './places.ts'

/** What an entry of the tab's history says of the file browser. */
interface Entry extends Places {
  /** Later entries have higher numbers. */
  number: number
}

const entryOf = (state: unknown): Entry | undefined => (state as { home?: Entry } | null)?.home

const placeKey = ({ space, history, at }: Places) => `${space} ${locationKey(history[at]!)}`

/**
 * In a plain browser its own Back and Forward lead through the places, and from a file to the one where it was opened.
 * Answers what ends that.
 */
export function followTabHistory(browser: Browser): () => void {
  if (bridge()) return () => {}
  const before = entryOf(history.state)
  let number = before?.number ?? 0
  if (before) browser.show(before)
  const note = (isNew: boolean) => {
    if (isNew) number++
    const { space, history: places, at } = browser.state
    const home: Entry = { number, space, history: places, at }
    if (isNew) history.pushState({ home }, '')
    else history.replaceState({ ...history.state, home }, '')
  }
  browser.tab = { note, go: (by) => history.go(by) }
  note(false)
  const onPop = ({ state }: PopStateEvent) => {
    const entry = entryOf(state)
    if (!entry) return
    const by = entry.number - number
    number = entry.number
    // a search that was cleared left its entry behind: to go there is no step
    if (placeKey(entry) === placeKey(browser.state)) return history.go(Math.sign(by))
    const isOther = entry.space !== browser.state.space
    browser.show(entry)
    if (isOther) void browser.keepSpace()
  }
  addEventListener('popstate', onPop)
  return () => {
    removeEventListener('popstate', onPop)
    browser.tab = null
  }
}
