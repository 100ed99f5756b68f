/*
 * Confirms that guests must use two-factor authentication, and sets after how many days the access
 * of new guests ends. Neither dialog stores anything itself: the result goes to the caller through
 * `onSave`. For the duration, null stands for access that doesn't end, and a typed number must
 * pass a check before it can be saved.
 */
import { useState } from 'react'
import { GUEST_EXPIRY_MAX_DAYS } from '../../../shared/cloud/governance.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import { RadioGroup, TextInput } from '../../design/index.ts'
import { type ActionResult, ConfirmDialog, FormDialog } from '../dialogs.tsx'
import { formatCount, parseLocaleNumber } from '../labels.ts'

interface GuestTwoFactorDialogProps {
  /** Number of guests who haven't set up two-factor authentication and would lose access. */
  blocked: number
  onSave: () => ActionResult
  onClose: () => void
}

/**
 * With 0 blocked guests the text says that nobody is affected. Otherwise `tp` chooses the singular
 * or plural sentence by the number.
 */
export const GuestTwoFactorDialog = ({ blocked, onSave, onClose }: GuestTwoFactorDialogProps) => (
  <ConfirmDialog
    title={t('Require 2FA for guests?')}
    body={
      blocked === 0
        ? t('No guests will be blocked: every guest uses two-factor authentication.')
        : tp(
            blocked,
            "{n} guest will be blocked. Guests without two-factor authentication lose access to the organization's content until they turn it on.",
            "{n} guests will be blocked. Guests without two-factor authentication lose access to the organization's content until they turn it on.",
          )
    }
    confirm={t('Save')}
    onConfirm={onSave}
    onClose={onClose}
  />
)

interface GuestExpiryDialogProps {
  value: number | null
  onSave: (days: number | null) => ActionResult
  onClose: () => void
}

export function GuestExpiryDialog({ value, onSave, onClose }: GuestExpiryDialogProps) {
  // Kept apart from the text, so the typed number survives switching to "No expiration" and back.
  const [ends, setEnds] = useState(value !== null)
  // Suggests 90 days if no duration is stored. It's saved only if the admin also chooses that
  // access expires.
  const [text, setText] = useState(String(value ?? 90))
  const days = parseLocaleNumber(text)
  // Accepts whole days from 1 to the maximum: 90 passes, while 0, 1.5 and NaN fail. Without an end
  // date any text is valid, because it isn't used.
  const valid = !ends || (Number.isInteger(days) && days >= 1 && days <= GUEST_EXPIRY_MAX_DAYS)
  // Can be NaN or out of range while the input is invalid, so `ok` has to stay tied to `valid`.
  const next = ends ? days : null
  const label = t('Default duration for guest access')
  return (
    <FormDialog
      title={t('Set default duration for guest access')}
      confirm={t('Save')}
      ok={valid}
      onConfirm={() => onSave(next)}
      onClose={onClose}
    >
      <p className="admin-note">
        {t(
          "Guests who join from now on lose access after this many days, and their seat is freed. Change a guest's date in People.",
        )}
      </p>
      <RadioGroup
        label={label}
        value={ends ? 'days' : 'none'}
        options={[
          { value: 'none', label: t('No expiration (default)') },
          { value: 'days', label: t('Guest access expires after') },
        ]}
        onChange={(choice) => setEnds(choice === 'days')}
      />
      {ends && (
        <div className="admin-duration">
          <TextInput
            label={t('Days')}
            variant="outlined"
            value={text}
            invalid={!valid}
            onChange={setText}
            autoFocus
          />
          {t('days')}
        </div>
      )}
      {!valid && (
        <p role="alert" className="admin-error">
          {t('Choose between 1 and {max} days.', { max: formatCount(GUEST_EXPIRY_MAX_DAYS) })}
        </p>
      )}
    </FormDialog>
  )
}
