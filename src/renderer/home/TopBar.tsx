import { IconButton, SearchField, useT } from '../design/index.ts'
import { useBrowser, useBrowserState } from './browser.ts'
import { enterList } from './keys.ts'

/** Back, forward and the search. */
export function TopBar() {
  const t = useT()
  const browser = useBrowser()
  const text = useBrowserState(({ state }) => state.text)
  const canGoBack = useBrowserState(({ state }) => state.at > 0)
  const canGoForward = useBrowserState(({ state }) => state.at < state.history.length - 1)
  return (
    <header className="home-topbar">
      <IconButton
        icon="24.arrow.left"
        label={t('Back')}
        size="large"
        tone="secondary"
        disabled={!canGoBack}
        onClick={() => browser.step(-1)}
      />
      <IconButton
        icon="24.arrow.right"
        label={t('Forward')}
        size="large"
        tone="secondary"
        disabled={!canGoForward}
        onClick={() => browser.step(1)}
      />
      <SearchField
        size="large"
        className="home-search"
        placeholder={t('Search files and folders')}
        value={text}
        onChange={(next) => browser.onSearch(next)}
        onSubmit={() => enterList(browser)}
        onExit={(reason) => reason === 'tab' && enterList(browser)}
      />
    </header>
  )
}
