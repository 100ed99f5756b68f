import { AccountButton } from '../account/AccountButton.tsx'
import { IconButton, SearchField, useT } from '../design/index.ts'
import type { NotificationsService } from './account/bell.ts'
import { DeveloperButton } from './account/DeveloperButton.tsx'
import { NotificationsBell } from './account/NotificationsBell.tsx'
import { useBrowser, useBrowserState } from './browser.ts'
import { enterList } from './keys.ts'
import { slots } from './slots.ts'

/** Back, forward and the search. */
export function TopBar() {
  const t = useT()
  const browser = useBrowser()
  const text = useBrowserState(({ state }) => state.text)
  const account = slots.useAccount?.()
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
        aria-label={t('Search files and folders')}
        placeholder={t('Search files and folders')}
        value={text}
        onChange={(next) => browser.onSearch(next)}
        onSubmit={() => enterList(browser)}
        onExit={(reason) => reason === 'tab' && enterList(browser)}
      />
      <span className="home-topbar-end">
        <DeveloperButton isOperator={account?.isOperator === true} />
        {account?.userId && (
          <NotificationsBell
            service={browser.backend.notifications as unknown as NotificationsService}
            userId={account.userId}
            onOpen={({ fileKey }) => typeof fileKey === 'string' && void browser.openFiles([fileKey])}
            onSettings={() => slots.openSettings?.('notifications')}
          />
        )}
        <AccountButton onSettings={slots.openSettings && (() => slots.openSettings?.('account'))} />
      </span>
    </header>
  )
}
