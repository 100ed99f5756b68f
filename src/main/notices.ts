import { desktopText, notificationLink } from '../shared/notifications/actions.ts'
import type { NotificationEvent } from '../shared/notifications/records.ts'
import { openLink } from './links.ts'
import type { Shell } from './shell.ts'

/** Tells by the system what is new for the account, while nobody looks at a window. */
export function startNotices(shell: Shell): void {
  const { notifications } = shell.store.client
  notifications.watch((event) => {
    const { item, desktop } = event as NotificationEvent
    if (!item || !desktop || shell.windows.hasFocus) return
    shell.platform.notify(desktopText(item), () => {
      const link = notificationLink(item)
      if (link) openLink(shell, link)
      notifications.markRead({ ids: [item.id] }).catch(() => {})
    })
  })
}
