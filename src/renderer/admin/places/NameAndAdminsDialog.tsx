import { type ReactNode, useState } from 'react'
import { t } from '../../../shared/i18n/index.ts'
import { TextInput } from '../../design/index.ts'
import { useAdmin, useAdminData } from '../admin-state.ts'
import { type ActionResult, Field, FormDialog, PeopleField, PickDialog, toPickItem } from '../dialogs.tsx'

/**
 * Returns the people who can become admins of a workspace or billing group: members who have accepted their invitation,
 * but no guests.
 */
export function useEligibleAdmins(enabled = true) {
  const { store, orgId } = useAdmin()
  const { data } = useAdminData(
    async () => (enabled ? store.admin.people(orgId) : undefined),
    [orgId, enabled],
  )
  return data?.items.filter(({ pending, role }) => !pending && role !== 'guest').map(toPickItem) ?? []
}

interface NewPlaceDialogProps {
  title: string
  confirm: string
  nameLabel: string
  adminsLabel: string
  addAdmins: string
  /** Whether at least one admin must be selected. */
  needsAdmin?: boolean
  onCreate: (input: { name: string; adminIds: string[] }) => ActionResult
  onClose: () => void
  /** Additional content below the fields for name and admins. */
  children?: ReactNode
}

/** A dialog that creates a workspace or billing group. The user enters its name and selects its admins. */
export function NameAndAdminsDialog(props: NewPlaceDialogProps) {
  const { title, confirm, nameLabel, adminsLabel, addAdmins, needsAdmin, onCreate, onClose } = props
  const [typed, setTyped] = useState('')
  const [adminIds, setAdmins] = useState<string[]>([])
  const [picking, setPicking] = useState(false)
  const people = useEligibleAdmins()
  if (picking)
    return (
      <PickDialog
        title={adminsLabel}
        items={people}
        initial={adminIds}
        confirm={t('Done')}
        min={needsAdmin ? 1 : 0}
        onSave={setAdmins}
        onClose={() => setPicking(false)}
      />
    )
  const name = typed.trim()
  return (
    <FormDialog
      title={title}
      confirm={confirm}
      onClose={onClose}
      ok={name !== '' && (!needsAdmin || adminIds.length > 0)}
      onConfirm={() => onCreate({ name, adminIds })}
    >
      <Field title={t('Name')}>
        <TextInput
          label={nameLabel}
          placeholder={nameLabel}
          variant="outlined"
          value={typed}
          onChange={setTyped}
          autoFocus
        />
      </Field>
      <PeopleField
        label={adminsLabel}
        add={addAdmins}
        people={people}
        value={adminIds}
        onPick={() => setPicking(true)}
      />
      {props.children}
    </FormDialog>
  )
}
