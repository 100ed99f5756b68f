/**
 * Pages and dialogs for users who don't meet an organisation's access rules yet. They explain the rule and what the
 * user can do.
 */
import { useState } from 'react'
import { GUEST_EXPIRY_WARNING_MS } from '../../shared/cloud/governance.ts'
import { t, tp } from '../../shared/i18n/index.ts'
import { Banner, Button, Dialog, EmptyState, useT } from '../design/index.ts'
import type { PolicyText } from './access-rule.ts'
import './gates.css'

/**
 * Leaves the setup to the caller through `onSetUp`, and doesn't check by itself whether two-factor
 * login has been turned on.
 */
export function TwoFactorRequired({ orgName, onSetUp }: { orgName: string; onSetUp: () => void }) {
  const t = useT()
  return (
    <div data-gate="two_factor" className="gate">
      <EmptyState
        size="page"
        icon="24.lock.small"
        title={t('{org} requires two-factor authentication for guests.', { org: orgName })}
        body={t('Turn it on in Settings › Security, then come back here.')}
        action={{ label: t('Set up two-factor authentication'), onClick: onSetUp }}
      />
    </div>
  )
}

export function IpBlocked({ orgName, ip }: { orgName: string; ip?: string }) {
  const t = useT()
  const body = t('Switch to an approved network, or log in with another account.')
  // The advice stands on its own, because the address is optional: `parseAccessRule` leaves `ip`
  // out if the service sent no string. With an address, a second sentence is appended.
  return (
    <div data-gate="ip" className="gate">
      <EmptyState
        size="page"
        icon="24.globe"
        title={t('{org} only allows access from approved networks.', { org: orgName })}
        body={ip ? `${body} ${t('Your IP address: {ip}', { ip })}` : body}
      />
    </div>
  )
}

export function GuestAccessEnded({ orgName }: { orgName: string }) {
  const t = useT()
  return (
    <div data-gate="guest" className="gate">
      <EmptyState
        size="page"
        icon="24.lock.small"
        title={t('Your guest access to {org} has ended.', { org: orgName })}
        body={t('Whoever invited you can ask an admin to extend it.')}
      />
    </div>
  )
}

/**
 * Offers logging out as its only action and has no way to dismiss it. The heading's id must match
 * `aria-labelledby`, which gives the dialog its accessible name.
 */
export function NetworkRestricted({ onLogOut }: { onLogOut: () => void }) {
  const t = useT()
  return (
    <div
      role="alertdialog"
      aria-modal
      aria-labelledby="gate-network"
      data-gate="network"
      className="gate-window"
    >
      <h1 id="gate-network">{t('Switch to your work account')}</h1>
      <p>{t('Your organization doesn’t allow logging in from this network.')}</p>
      <Button size="large" variant="primary" onClick={onLogOut}>
        {t('Log out')}
      </Button>
    </div>
  )
}

interface PolicyModalProps {
  policy: PolicyText
  /** Records the user's agreement. If it fails, the dialog stays open and shows the error's message. */
  onAgree: () => Promise<unknown>
  onCancel: () => void
}

/**
 * The dialog has no closed state of its own: after a successful agreement it stays until the
 * caller stops rendering it or moves on to the next policy. Callers use the policy's id as the
 * key, so the busy state and the error of one policy don't carry over to the next. Clicking beside
 * the dialog doesn't cancel it.
 */
export function PolicyModal({ policy, onAgree, onCancel }: PolicyModalProps) {
  const t = useT()
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const agree = async () => {
    // Ignores further clicks while an agreement is being recorded, so that it isn't sent twice.
    if (isBusy) return
    setBusy(true)
    setError(null)
    // A rejection becomes the text of the banner instead of leaving `agree`, so the next line also
    // runs after a failure and the user can try again.
    await onAgree().catch((reason: Error) => setError(reason.message))
    setBusy(false)
  }
  return (
    <Dialog
      open
      size="medium"
      title={policy.title}
      closeOnScrim={false}
      onClose={onCancel}
      footer={
        <>
          <Button onClick={onCancel}>{t('Cancel')}</Button>
          <Button variant="primary" loading={isBusy} onClick={() => void agree()}>
            {t('Agree')}
          </Button>
        </>
      }
    >
      <div data-policy={policy.id} className="gate-policy">
        {policy.text}
      </div>
      {error !== null && (
        <Banner tone="danger" role="alert">
          {error}
        </Banner>
      )}
    </Dialog>
  )
}

/**
 * 24 × 60 × 60 × 1000 ms.
 */
const DAY_MS = 86_400_000

/**
 * Returns the number of days until a guest's access ends, rounded up. Returns null if it never ends, or if it is too
 * early for a warning.
 */
function guestDaysLeft(expiresAt: number | null, now: number): number | null {
  // An end exactly `GUEST_EXPIRY_WARNING_MS` away already gets a warning. An end in the past
  // passes this check too, as its difference is negative.
  if (expiresAt === null || expiresAt - now > GUEST_EXPIRY_WARNING_MS) return null
  // Within the warning period, 36 hours left is 1.5 days and gives 2, and one hour left gives 1.
  // From the moment of expiry on, the result is held at 0.
  return Math.max(0, Math.ceil((expiresAt - now) / DAY_MS))
}

interface GuestExpiryProps {
  orgName: string
  expiresAt: number | null
  /**
   * Passed in by the caller, in ms like `expiresAt`; the banner reads no clock, so its text
   * changes only when it is rendered with a new value.
   */
  now: number
  className?: string
}

export function GuestExpiryBanner({ orgName, expiresAt, now, className }: GuestExpiryProps) {
  const days = guestDaysLeft(expiresAt, now)
  // Compares with null, because 0 is a valid number of days with a text of its own.
  if (days === null) return null
  const values = { org: orgName }
  const text =
    days === 0
      ? t('Your guest access to {org} ends today.', values)
      : tp(
          days,
          'Your guest access to {org} ends in 1 day.',
          'Your guest access to {org} ends in {n} days.',
          values,
        )
  return (
    <Banner tone="warning" className={className} data-days={days}>
      {text}
    </Banner>
  )
}
