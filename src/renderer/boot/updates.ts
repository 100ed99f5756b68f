import { t } from '../../shared/i18n/index.ts'
import { dismissToast, showToast } from '../design/overlay/toasts.ts'

/** What is told now. */
let told: number | null = null

/**
 * Parts of a page whose code comes when it is first needed. A service that was updated has it under other addresses:
 * until the page is loaded again, nothing would happen there.
 */
export function tellOfLostParts(): void {
  addEventListener('vite:preloadError', () => void tell())
}

async function tell() {
  const isServed = await fetch(location.pathname, { cache: 'no-store' }).then(
    ({ ok }) => ok,
    () => false,
  )
  if (told !== null) dismissToast(told)
  const message = isServed
    ? t('Mirelo was updated. Reload this page to go on.')
    : t("Couldn't reach the server. Check your connection and try again.")
  const reload = { label: t('Reload'), onAction: () => location.reload() }
  told = showToast({ message, kind: 'error', ...(isServed && { action: reload }) })
}
