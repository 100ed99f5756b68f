/** Dialogs that set how members log in, and after how much inactivity they are logged out. */
import { useState } from 'react'
import { IDLE_DEFAULT_HOURS, isValidIdleTimeout } from '../../../shared/cloud/governance.ts'
import type { IdpConfig } from '../../../shared/cloud/orgs/identity-records.ts'
import type { OrgSettings } from '../../../shared/cloud/orgs/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { RadioGroup } from '../../design/index.ts'
import { type ActionResult, FormDialog } from '../dialogs.tsx'
import { AUTH_METHOD_LABEL, formatHours, toOptions } from '../labels.ts'
import { DurationField, toDuration, toHours, type Unit } from './duration.tsx'

/**
 * Taken from the settings record, so the dialog and the stored setting share the same set of
 * methods.
 */
type Method = OrgSettings['authMethod']

interface AuthenticationDialogProps {
  value: Method
  idp: IdpConfig | null
  /** Whether the service offers to log in with Google. */
  google: boolean
  /**
   * Runs when the dialog is confirmed, with the method chosen at that moment. Until then the
   * choice exists only in the dialog's own state.
   */
  onSave: (method: Method) => ActionResult
  onClose: () => void
}

/**
 * The selected method is a draft in local state: choosing an option rerenders the notes below, and
 * closing the dialog drops the draft without calling `onSave`.
 */
export function AuthenticationMethodDialog({
  value,
  idp,
  google,
  onSave,
  onClose,
}: AuthenticationDialogProps) {
  // `value` is read on the first render only. If the prop changes while the dialog is open, the
  // selection stays as it is.
  const [method, setMethod] = useState(value)
  // an identity provider can't be required before a test has succeeded: otherwise all users might be locked out
  const untested = !idp?.testedAt && value !== 'saml'
  // Spreading `false` adds nothing, so only "any" gets the "(default)" suffix. SAML stays
  // selectable if it is already the saved method, even when the provider has no `testedAt`,
  // because `untested` is false in that case.
  const options = toOptions(AUTH_METHOD_LABEL).map((option) => ({
    ...option,
    ...(option.value === 'any' && { label: t('{label} (default)', { label: option.label }) }),
    disabled: (option.value === 'saml' && untested) || (option.value === 'google' && !google),
  }))
  return (
    <FormDialog
      title={t('Authentication')}
      confirm={t('Done')}
      onConfirm={() => onSave(method)}
      onClose={onClose}
    >
      <RadioGroup label={t('Authentication')} value={method} options={options} onChange={setMethod} />
      {untested && (
        <p className="admin-note">
          {idp
            ? t('Test SAML SSO before members must log in with it.')
            : t('Configure and test SAML SSO before members must log in with it.')}
        </p>
      )}
      {!google && <p className="admin-note">{t('This service has no log-in with Google.')}</p>}
      {method === 'saml' && (
        <p className="admin-note">
          {t(
            'This counts for members at your verified domains. Others log in as before. Admins, and whoever runs the service, can still use their password: if the provider fails, they get in.',
          )}
        </p>
      )}
      <p className="admin-note">
        {t(
          "Guests can always log in with Google SSO or email and password. A change applies at each member's next login.",
        )}
      </p>
    </FormDialog>
  )
}

interface IdleTimeoutDialogProps {
  /**
   * Hours of inactivity, or null if the organisation uses the default.
   */
  value: number | null
  /**
   * Adds minutes as a unit and is passed on to the validity check, which then accepts shorter
   * timeouts.
   */
  governancePlus?: boolean
  /**
   * Receives null when the default is chosen, not the default's number of hours.
   */
  onSave: (hours: number | null) => ActionResult
  onClose: () => void
}

/** The timeout in hours that the dialog suggests first: seven days. */
const DEFAULT_CUSTOM_HOURS = 168

/**
 * Whether a custom timeout is wanted and how long it is are two separate states. Switching to the
 * default and back therefore keeps the duration that was typed.
 */
export function IdleTimeoutDialog({
  value,
  governancePlus = false,
  onSave,
  onClose,
}: IdleTimeoutDialogProps) {
  // These are used both to split the saved hours into a number and a unit and to fill the field's
  // unit list, so both must get the same array.
  const units: readonly Unit[] = governancePlus ? ['minutes', 'hours', 'days'] : ['hours', 'days']
  const [custom, setCustom] = useState(value !== null)
  // The function form makes the conversion run on the first render only. With no saved timeout,
  // 168 hours is converted, so the field has a usable value as soon as "Custom timeout" is chosen.
  const [duration, setDuration] = useState(() => toDuration(value ?? DEFAULT_CUSTOM_HOURS, units))
  const hours = toHours(duration)
  // The default is always valid. An impossible duration left in the hidden field must not block
  // saving, so it is checked only while `custom` is true.
  const valid = !custom || isValidIdleTimeout(hours, governancePlus)
  // A leftover duration is ignored here too: with the default selected, null is saved whatever the
  // field last held.
  const next = custom ? hours : null
  return (
    <FormDialog
      title={t('Session timeout')}
      confirm={t('Save')}
      ok={valid}
      onConfirm={() => onSave(next)}
      onClose={onClose}
    >
      <p className="admin-note">
        {t(
          "Members who are inactive this long are logged out on every device. A minute before, they can choose to stay logged in. Guests aren't affected.",
        )}
      </p>
      <RadioGroup
        label={t('Session timeout')}
        value={custom ? 'custom' : 'default'}
        options={[
          { value: 'default', label: t('Default ({time})', { time: formatHours(IDLE_DEFAULT_HOURS) }) },
          { value: 'custom', label: t('Custom timeout') },
        ]}
        onChange={(choice) => setCustom(choice === 'custom')}
      />
      {custom && (
        <DurationField
          label={t('Timeout')}
          value={duration}
          units={units}
          invalid={!valid}
          onChange={setDuration}
        />
      )}
      {!valid && (
        <p role="alert" className="admin-error">
          {governancePlus
            ? t('Choose between 15 minutes and 14 days, in steps of 15 minutes.')
            : t('Choose between 12 hours and 14 days.')}
        </p>
      )}
      {!governancePlus && (
        <p className="admin-note">{t('With Zezarizeri+, the timeout can be as short as 15 minutes.')}</p>
      )}
      <p className="admin-note">{t('Saving resets inactivity for everyone in your organization.')}</p>
    </FormDialog>
  )
}
