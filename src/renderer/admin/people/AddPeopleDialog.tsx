/*
 * Collects email addresses, one role, one seat type, a workspace and a billing group in a form,
 * and sends them together in a single addPeople request. The typed text is the state, and the
 * address list is derived from it on every render, so the confirm button, the request and the
 * toast all work from that list. The builder of place options is exported as well, and the dialogs
 * for changing people use it to offer the same choices.
 */
import { useState } from 'react'
import { splitEmailList } from '../../../shared/cloud/emails.ts'
import type { OrgBillingGroup, OrgRole, OrgWorkspace, Seat } from '../../../shared/cloud/orgs/records.ts'
import { SEATS } from '../../../shared/cloud/orgs/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { Select, showToast, TextArea } from '../../design/index.ts'
import { emailsNotSent, sentInvitationsText } from '../../sharing/invitation-texts.ts'
import { useAdmin } from '../admin-state.ts'
import { Field, FormDialog } from '../dialogs.tsx'
import { roleLabel, seatLabelWithHint } from '../labels.ts'

/** Value of the option "Unassigned" in a select field. */
export const UNASSIGNED = ''
/** Converts workspaces or billing groups to options of a select field, followed by "Unassigned". */
export const placeOptions = (places: readonly { id: string; name: string }[]) => [
  ...places.map(({ id, name }) => ({ value: id, label: name })),
  { value: UNASSIGNED, label: t('Unassigned') },
]

interface AddPeopleDialogProps {
  workspaces: readonly OrgWorkspace[]
  billing: readonly OrgBillingGroup[]
  defaultSeat: Seat
  onClose: () => void
}

/**
 * Closing is left to FormDialog through onClose; nothing in this component calls onClose itself.
 */
export function AddPeopleDialog({ workspaces, billing, defaultSeat, onClose }: AddPeopleDialogProps) {
  const { store, orgId, run } = useAdmin()
  const [text, setText] = useState('')
  const [role, setRole] = useState<OrgRole>('member')
  // The default seat is read only when the dialog mounts. If the prop changes while the dialog is
  // open, the seat on screen stays as it is.
  const [seat, setSeat] = useState(defaultSeat)
  const [workspaceId, setWorkspace] = useState(UNASSIGNED)
  const [billingGroupId, setBilling] = useState(UNASSIGNED)
  // convert to lower case, so that an address that was typed twice counts only once
  const emails = splitEmailList(text.toLowerCase())
  // The order here is the order in which the options appear.
  const roles: readonly OrgRole[] = ['member', 'admin', 'guest']
  // Sends the same role, seat and places for all addresses; they can't differ per address within
  // one request. The result also goes back to FormDialog through onConfirm.
  const add = async () => {
    const done = await run(() =>
      store.admin.addPeople(orgId, {
        emails,
        role,
        seat,
        workspaceId: workspaceId || null,
        billingGroupId: billingGroupId || null,
      }),
    )
    // The emails here are those of the render in which the button was pressed, so the toast speaks
    // of the addresses that were sent even if the text has changed since. The value in the result
    // tells which of them got no invitation.
    if (done) showToast({ message: sentInvitationsText(emails, emailsNotSent(done.value), 'organization') })
    return done
  }
  return (
    <FormDialog
      title={t('Add people')}
      confirm={t('Add people')}
      ok={emails.length > 0}
      onConfirm={add}
      onClose={onClose}
    >
      <Field title={t('Emails')}>
        <TextArea
          label={t('Emails')}
          placeholder={t('Add emails, separated by commas')}
          value={text}
          onChange={setText}
          data-autofocus=""
        />
      </Field>
      <div className="admin-pair">
        <Field title={t('Role')}>
          <Select
            label={t('Role')}
            variant="outlined"
            value={role}
            options={roles.map((value) => ({ value, label: roleLabel(value) }))}
            onChange={setRole}
          />
        </Field>
        <Field title={t('Seat type')}>
          <Select
            label={t('Seat type')}
            variant="outlined"
            value={seat}
            options={SEATS.map((value) => ({ value, label: seatLabelWithHint(value) }))}
            onChange={setSeat}
          />
        </Field>
        <Field title={t('Workspace')}>
          <Select
            label={t('Workspace')}
            variant="outlined"
            value={workspaceId}
            options={placeOptions(workspaces)}
            onChange={setWorkspace}
          />
        </Field>
        <Field title={t('Billing group')}>
          <Select
            label={t('Billing group')}
            variant="outlined"
            value={billingGroupId}
            options={placeOptions(billing)}
            onChange={setBilling}
          />
        </Field>
      </div>
    </FormDialog>
  )
}
