import type { IdpConfig } from '../../../shared/cloud/orgs/identity-records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { openOutside } from '../../files/desktop.ts'

/** ms between looks, and until a sign-in is given up. */
const EVERY = 1000
const PATIENCE = 10 * 60_000
/** Looks after the admin came back here, before it counts as broken off. */
const GRACE = 4

/**
 * Has an admin log in through an identity provider in their browser, and waits for it. Nobody's session changes: the
 * console stays whose it is.
 */
export async function testSso(list: () => Promise<IdpConfig[]>, tenantId: string): Promise<void> {
  const read = async () => (await list()).find((idp) => idp.tenantId === tenantId)
  const before = await read()
  if (!before) throw new Error(t("This identity provider isn't set up"))
  openOutside(`${before.startUrl}?test=1`)
  let hasLeft = false
  let looks = GRACE
  for (const end = Date.now() + PATIENCE; looks > 0 && Date.now() < end; ) {
    await new Promise((done) => setTimeout(done, EVERY))
    const now = await read().catch(() => before)
    // somebody removed it
    if (!now) break
    if (now.testedAt !== before.testedAt) return
    hasLeft ||= !document.hasFocus()
    if (hasLeft && document.hasFocus()) looks--
    else looks = GRACE
  }
  throw new Error(t("The test sign-in didn't finish"))
}
