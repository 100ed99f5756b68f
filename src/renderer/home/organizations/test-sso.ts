import type { IdpConfig } from '../../../shared/cloud/orgs/identity-records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { openInBrowser } from '../../files/desktop.ts'

/** How often to check whether the admin has logged in, in ms. */
const CHECK_INTERVAL_MS = 1000
/** How long to wait for the login, in ms. */
const TIMEOUT_MS = 10 * 60_000
/** Number of checks after the admin has returned to this page. If they still haven't logged in, the test has failed. */
const CHECKS_AFTER_RETURN = 4

/**
 * Tests an identity provider: opens its login page in the admin's browser, and waits until they have logged in there.
 * The admin's current session doesn't change. Throws an error if the login isn't completed.
 */
export async function testIdentityProvider(
  listProviders: () => Promise<IdpConfig[]>,
  tenantId: string,
): Promise<void> {
  const read = async () => (await listProviders()).find((idp) => idp.tenantId === tenantId)
  const before = await read()
  if (!before) throw new Error(t("This identity provider isn't set up"))
  openInBrowser(`${before.startUrl}?test=1`)
  let hasLeft = false
  let looks = CHECKS_AFTER_RETURN
  for (const end = Date.now() + TIMEOUT_MS; looks > 0 && Date.now() < end; ) {
    await new Promise((done) => setTimeout(done, CHECK_INTERVAL_MS))
    const now = await read().catch(() => before)
    // the identity provider was removed in the meantime, so the test can't succeed any more
    if (!now) break
    if (now.testedAt !== before.testedAt) return
    hasLeft ||= !document.hasFocus()
    if (hasLeft && document.hasFocus()) looks--
    else looks = CHECKS_AFTER_RETURN
  }
  throw new Error(t("The test sign-in didn't finish"))
}
