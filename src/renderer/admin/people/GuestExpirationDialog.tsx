/*
 * Sets or removes the day on which the access of one or more guests ends. End times are stored in
 * milliseconds while the date field works with local calendar days, so one helper turns a time
 * into a day and another turns a day into its last millisecond. Saving sends one end time for all
 * guests through the governance store, and removing sends null through the same method.
 */
import { useState } from 'react'
import { GUEST_EXPIRY_MAX_DAYS } from '../../../shared/cloud/governance.ts'
import type { OrgPerson } from '../../../shared/cloud/orgs/records.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import { useAdmin, useStorePart } from '../admin-state.ts'
import { BusyButton, Field, FormDialog } from '../dialogs.tsx'
import { nameOf } from '../labels.ts'

/**
 * One day in milliseconds: 24 × 60 × 60 × 1000.
 */
const DAY = 86_400_000

/** Returns the local date of a time in the format of date fields, such as "2030-01-31". */
function toDateInputValue(ms: number): string {
  // The local getters are needed because toISOString would give the UTC day, which can be the day
  // before or after. Months count from zero, so March is 2 and becomes "03".
  const at = new Date(ms)
  const two = (part: number) => String(part).padStart(2, '0')
  return `${at.getFullYear()}-${two(at.getMonth() + 1)}-${two(at.getDate())}`
}
/** Returns the last millisecond of a day in local time. */
const endOfDay = (day: string): number => new Date(`${day}T23:59:59.999`).getTime()

export function GuestExpirationDialog({
  guests,
  onClose,
}: {
  guests: readonly OrgPerson[]
  onClose: () => void
}) {
  const { orgId, run, now } = useAdmin()
  const governance = useStorePart('governance')
  // A missing date becomes null, so that guests without one compare as equal.
  const ends = guests.map(({ guestExpiresAt }) => guestExpiresAt ?? null)
  // Guests with different dates give null, just like guests without any, and the field then starts
  // without a date.
  const common = ends.every((end) => end === ends[0]) ? ends[0] : null
  // Kept in state so that it stays the day shown at the start. onConfirm compares against it and
  // sends no request if the day is unchanged.
  const [opened] = useState(common ? toDateInputValue(common) : '')
  const [day, setDay] = useState(opened)
  const end = endOfDay(day)
  // The end of the day counts, not its start, for both limits. A cleared field makes end NaN, so
  // both comparisons are false and saving is blocked.
  const valid = end > now() && end <= now() + GUEST_EXPIRY_MAX_DAYS * DAY
  const ids = guests.map(({ id }) => id)
  const [first] = guests
  const single = first && guests.length === 1
  const who = single ? nameOf(first) : tp(guests.length, '{n} guest', '{n} guests')
  // This button is separate from the confirm button, so it closes the dialog itself, and only if
  // run reports a result.
  const remove = async () => {
    const done = await run(
      () => governance.setGuestExpiration(orgId, ids, null),
      t('Expiration date removed'),
    )
    if (done) onClose()
  }
  return (
    <FormDialog
      title={single ? t('Guest access expiration date') : t('Set guest expiration date')}
      confirm={t('Save')}
      ok={valid}
      onConfirm={() =>
        day !== opened &&
        run(() => governance.setGuestExpiration(orgId, ids, end), t('Expiration date saved'))
      }
      onClose={onClose}
      more={
        ends.some((one) => one !== null) && (
          <BusyButton onClick={remove}>{t('Remove expiration date')}</BusyButton>
        )
      }
    >
      <p className="admin-note">
        {single
          ? t(
              '{who} loses access to the organization at the end of this day, and the seat is freed. A banner warns two weeks before.',
              { who },
            )
          : t(
              '{who} lose access to the organization at the end of this day, and the seat is freed. A banner warns two weeks before.',
              { who },
            )}
      </p>
      <Field title={t('Expiration date')}>
        <input
          type="date"
          aria-label={t('Expiration date')}
          className="admin-date"
          min={toDateInputValue(now() + DAY)}
          value={day}
          onChange={(event) => setDay(event.target.value)}
        />
      </Field>
      {day !== '' && !valid && (
        <p role="alert" className="admin-error">
          {t('Choose a date in the future, within 10 years.')}
        </p>
      )}
    </FormDialog>
  )
}
