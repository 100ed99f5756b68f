/*
 * Renders the bar above the file list and carries out what its controls ask for. Search text and
 * history position are read from the browser model, and the controls call that model's methods, so
 * the bar keeps no state of its own. A click on a notification goes through `openNotification`,
 * which either switches to an organisation or fetches a shared file and then shows it.
 */
import { t } from '../../shared/i18n/index.ts'
import { joinedOrganizationOf, notificationLink } from '../../shared/notifications/notification-texts.ts'
import type { NotificationItem } from '../../shared/notifications/notification-types.ts'
import { parseOpenIntent } from '../../shared/shared-link.ts'
import { AccountButton } from '../account/AccountButton.tsx'
import { useAccount } from '../account/use-account.ts'
import { IconButton, SearchField, useT } from '../design/index.ts'
import { openSharedFile } from '../files/open-shared-file.ts'
import { runOrShowError } from '../load-and-run.ts'
import { DeveloperButton } from './account/DeveloperButton.tsx'
import { NotificationsBell } from './account/NotificationsBell.tsx'
import { type FileBrowserModel, useFileBrowser, useFileBrowserState } from './browser.ts'
import { showMessage } from './messages.ts'
import { focusFileList } from './shortcuts.ts'
import { homeSlots } from './slots.ts'

/**
 * Opens the organisation or file that a notification is about. `fileKey` is the file's key at the cloud service, not
 * that of its local copy.
 */
async function openNotification(browser: FileBrowserModel, item: NotificationItem) {
  const { fileKey } = item
  // The organisation is checked before the file, so an item that has both leads to the
  // organisation.
  const inside = joinedOrganizationOf(item)
  if (inside) {
    const { orgId, place } = inside
    await runOrShowError(async () => {
      // the user may have left the organisation since the notification was sent
      const isIn = (await browser.backend.org.orgs.list()).some(({ id }) => id === orgId)
      if (isIn) await browser.switchSpace(orgId, place)
      else showMessage({ message: t('You’re no longer in this organization') })
    })
    return
  }
  // A notification with neither an organisation nor a file has nothing to open.
  if (!fileKey) return
  // The link can carry more than the file's key, so the parsed intent is handed to both steps
  // below. Without a link, an empty text is parsed.
  const intent = parseOpenIntent(notificationLink(item) ?? '')
  await runOrShowError(
    async () => {
      // The result has a `fileKey` of its own, and that one has to be used from here on, not the
      // cloud key from the notification. Without a result, the browser stays where it is.
      const opened = await openSharedFile(fileKey, intent)
      if (opened) await browser.openOrRevealFile(opened.fileKey, intent)
    },
    { as: (error) => t('Couldn’t open the link: {error}', { error }) },
  )
}

/** The bar at the top of the home page, with Back, Forward, search, notifications and account. */
export function TopBar() {
  const t = useT()
  const browser = useFileBrowser()
  const text = useFileBrowserState(({ state }) => state.text)
  const person = useAccount().state?.user
  // `at` is the index of the current entry in `history`. With three entries and `at` 2, Back is
  // enabled because 2 > 0, and Forward is disabled because 2 < 2 is false.
  const canGoBack = useFileBrowserState(({ state }) => state.at > 0)
  const canGoForward = useFileBrowserState(({ state }) => state.at < state.history.length - 1)
  return (
    <header className="home-topbar">
      <IconButton
        icon="24.arrow.left"
        label={t('Back')}
        size="large"
        tone="secondary"
        disabled={!canGoBack}
        onClick={() => browser.navigateHistory(-1)}
      />
      <IconButton
        icon="24.arrow.right"
        label={t('Forward')}
        size="large"
        tone="secondary"
        disabled={!canGoForward}
        onClick={() => browser.navigateHistory(1)}
      />
      <SearchField
        size="large"
        className="home-search"
        aria-label={t('Search files and folders')}
        placeholder={t('Search files and folders')}
        value={text}
        onChange={(next) => browser.searchFor(next)}
        onSubmit={() => focusFileList(browser)}
        onExit={(reason) => reason === 'tab' && focusFileList(browser)}
      />
      <span className="home-topbar-end">
        <DeveloperButton />
        {person && (
          <NotificationsBell
            service={browser.backend.notifications}
            userId={person.id}
            onOpen={(item) => void openNotification(browser, item)}
            onSettings={homeSlots.openSettings && (() => homeSlots.openSettings?.('notifications'))}
          />
        )}
        <AccountButton onSettings={homeSlots.openSettings && (() => homeSlots.openSettings?.('account'))} />
      </span>
    </header>
  )
}
