/*
 * Warns an admin before Governance Plus is turned off. It works out from the overview and the
 * settings which rules are in force now and lists them, or leaves the list out if there are none.
 * The change itself is left to `onConfirm`.
 */
import type { GovernanceOverview } from '../../../shared/cloud/orgs/identity-records.ts'
import type { OrgSettings } from '../../../shared/cloud/orgs/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { type ActionResult, ConfirmDialog } from '../dialogs.tsx'
import { isEnabled } from './policies.tsx'

interface PlusOffDialogProps {
  overview: GovernanceOverview
  settings: OrgSettings
  onConfirm: () => ActionResult
  onClose: () => void
}

/**
 * Asks an admin to confirm turning off the Governance Plus plan. Lists the active rules that will have no effect
 * without it.
 */
export function TurnOffGovernancePlusDialog({ overview, settings, onConfirm, onClose }: PlusOffDialogProps) {
  const { ipAllowlist, networkRanges, policies } = overview
  // Each entry is either a label or `false`, and the filter drops only `false`. The conditions
  // must therefore be real booleans: an undefined one would pass and show as an empty bullet.
  // Network ranges that are in testing or disabled don't count, and one enforced range is enough
  // for the label to appear.
  const resting = [
    ipAllowlist.enabled && t('IP allowlist'),
    networkRanges.some(({ state }) => state === 'enforced') && t('Network access'),
    policies.some(isEnabled) && t('Internal policies'),
    settings.twoFactorForGuests && t('Two-factor authentication for guests'),
    settings.guestExpiryDays !== null && t('Default duration for guest access'),
    settings.discovery && t('AI discovery'),
  ].filter((rule) => rule !== false)
  return (
    <ConfirmDialog
      title={t('Turn off Zezarizeri+?')}
      body={
        <>
          {resting.length > 0 && (
            <div>
              <p>{t('These rules are paused until it’s on again:')}</p>
              <ul className="admin-bullets">
                {resting.map((rule) => (
                  <li key={rule}>{rule}</li>
                ))}
              </ul>
            </div>
          )}
          <p>
            {t(
              'What you set for file exporting still holds, but nobody can change it. Session timeouts under 12 hours become 12 hours.',
            )}
          </p>
        </>
      }
      confirm={t('Turn off')}
      destructive
      onConfirm={onConfirm}
      onClose={onClose}
    />
  )
}
