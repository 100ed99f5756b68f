import { accountCalls } from '../shared/account/calls.ts'
import type { IdleNotice } from '../shared/account/state.ts'
import { t } from '../shared/i18n/index.ts'
import { desktopNotificationText, notificationLink } from '../shared/notifications/notification-texts.ts'
import { sendEventToPages } from './calls.ts'
import { type LinkNeeds, openDeepLink } from './lifecycle/links.ts'
import type { Platform } from './platform/types.ts'
import type { StoreHost } from './store-host.ts'

interface NoticeNeeds extends LinkNeeds {
  platform: Platform
  store: StoreHost
}

/**
 * Shows the account's new notifications on the desktop while no window has the focus. Also tells pages when the user is
 * about to be logged out for inactivity.
 */
export function startDesktopNotifications(services: NoticeNeeds): void {
  const { notifications } = services.store.client
  services.account.idleNotices.on((notice) => notifyAboutIdleLogout(services, notice))
  notifications.watch((event) => {
    const { item, desktop } = event
    if (!item || !desktop || services.windows.hasFocus) return
    services.platform.notify(desktopNotificationText(item), () => {
      const link = notificationLink(item)
      if (link) openDeepLink(services, link)
      notifications.markRead({ ids: [item.id] }).catch(() => {})
    })
  })
}

/**
 * Shows the warning before an inactivity logout only in the front page. When the warning is over, all pages are
 * notified.
 */
function notifyAboutIdleLogout({ platform, windows }: NoticeNeeds, notice: IdleNotice): void {
  if (notice.state !== 'warning') return sendEventToPages(platform.views(), accountCalls, 'onIdle', notice)
  const tabs = windows.front?.tabs
  const front = tabs?.front && tabs.loadedTabs.get(tabs.front.id)?.view
  const shown = front ?? tabs?.home
  if (shown) sendEventToPages([shown], accountCalls, 'onIdle', notice)
  if (windows.hasFocus) return
  const text = {
    title: t("You'll be logged out soon"),
    body: t("For your security, you'll be logged out because you've been inactive."),
  }
  platform.notify(text, () => platform.app.toFront())
}
