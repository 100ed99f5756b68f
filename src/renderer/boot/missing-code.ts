import { t } from '../../shared/i18n/index.ts'
import { dismissToast, showToast } from '../design/overlay/toasts.ts'

/** Id of the message that is currently shown, or null. */
let shownToast: number | null = null

/**
 * Asks the user to reload the page when a part of it can't be loaded. This happens after an update of the service,
 * because the code for parts that are loaded later then has new URLs.
 */
export function reportMissingCode(): void {
  addEventListener('vite:preloadError', () => void showReloadMessage())
}

async function showReloadMessage() {
  const isServed = await fetch(location.pathname, { cache: 'no-store' }).then(
    ({ ok }) => ok,
    () => false,
  )
  if (shownToast !== null) dismissToast(shownToast)
  const message = isServed
    ? t('Mirelo was updated. Reload this page to go on.')
    : t("Couldn't reach the server. Check your connection and try again.")
  const reload = { label: t('Reload'), onAction: () => location.reload() }
  shownToast = showToast({ message, kind: 'error', ...(isServed && { action: reload }) })
}
