/*
 * Shows the organisation's seat counts and a table of its billing groups, with dialogs to create,
 * rename and delete a group and to select its admins. `groupsOnly` from `useAdmin` decides how
 * much appears: when it is set, the seat counts, creation, admin editing and deletion are left
 * out, and the list and renaming remain. Choosing an entry in a row's menu stores the entry's id
 * together with the row in `open`, and the dialog that matches the id is rendered from that.
 * Changes are sent to the store inside `run`, whose result goes back to the dialog that asked for
 * them.
 */
import { useState } from 'react'
import { type OrgBillingGroup, SEATS } from '../../../shared/cloud/orgs/records.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import { Button } from '../../design/index.ts'
import { useAdmin, useAdminData } from '../admin-state.ts'
import { ConfirmDialog, NameDialog } from '../dialogs.tsx'
import { nameOf, seatLabel } from '../labels.ts'
import { Count } from '../overview/Dashboard.tsx'
import { compareByNumber, compareByText, RowMenu, Table, type TableColumn } from '../Table.tsx'
import { AdminsDialog } from './AdminsDialog.tsx'
import { NameAndAdminsDialog, useEligibleAdmins } from './NameAndAdminsDialog.tsx'

/**
 * With `groupsOnly`, `BillingOverview` isn't mounted at all, so its dashboard request isn't made
 * either.
 */
export function BillingTab() {
  const { groupsOnly } = useAdmin()
  return (
    <div className="admin-scroll">
      {!groupsOnly && <BillingOverview />}
      <BillingGroups />
    </div>
  )
}

function BillingOverview() {
  const { store, orgId } = useAdmin()
  // `data` is undefined until the dashboard has loaded. The labels come from the constant `SEATS`,
  // so they appear at once and the counts follow.
  const { data } = useAdminData(() => store.admin.dashboard(orgId), [orgId])
  return (
    <section className="admin-section">
      <header>
        <h3>{t('Enterprise plan')}</h3>
      </header>
      <p>
        {t('Seats here are permissions only: there is no billing, and every seat type is always available.')}
      </p>
      <div className="admin-counts" data-quiet="">
        {SEATS.map((seat) => (
          <Count key={seat} value={data?.seats[seat]} label={t('{seat} seats', { seat: seatLabel(seat) })} />
        ))}
      </div>
    </section>
  )
}

function BillingGroups() {
  const { store, orgId, groupsOnly, run } = useAdmin()
  // Keeps the row as it was when its menu was used, not a live reference to the list. The names
  // and admins in the dialogs can therefore be older than those in the table. `kind` must match
  // one of the ids checked below ('name', 'admins' or 'delete'), or no dialog opens.
  const [open, setOpen] = useState<{ kind: string; group: OrgBillingGroup }>()
  const [creating, setCreating] = useState(false)
  const { data: groups } = useAdminData(() => store.admin.billingGroups(orgId), [orgId])
  // With `groupsOnly`, this resolves to undefined without asking the store for people, and the
  // sentence about unassigned people is left out.
  const { data: people } = useAdminData(
    async () => (groupsOnly ? undefined : store.admin.people(orgId, { billingGroupId: 'none' })),
    [orgId, groupsOnly],
  )
  // Hooks must run on each render, so the condition is passed as an argument instead of wrapping
  // the call. With false, the hook requests nobody and returns an empty list.
  const eligible = useEligibleAdmins(!groupsOnly)
  const close = () => setOpen(undefined)
  // Because this constant is derived from `open`, checking that `group` is set also proves to
  // TypeScript that `open` is set. The dialogs below can then read `open.kind` without another
  // check.
  const group = open?.group
  const columns: TableColumn<OrgBillingGroup>[] = [
    {
      id: 'name',
      label: t('Name'),
      width: 'minmax(200px, 2fr)',
      compare: compareByText(({ name }) => name),
      render: ({ name }) => name,
    },
    {
      id: 'admins',
      label: t('Billing group admins'),
      width: 'minmax(200px, 2fr)',
      // Joining an empty list gives an empty string, so a group without admins shows the dash.
      render: ({ admins }) => <span className="admin-quiet">{admins.map(nameOf).join(', ') || '—'}</span>,
    },
    {
      id: 'members',
      label: t('Members'),
      width: 100,
      compare: compareByNumber(({ memberCount }) => memberCount),
      render: ({ memberCount }) => memberCount,
    },
    {
      id: 'menu',
      label: '',
      width: 32,
      align: 'end',
      // The ids double as the `kind` of the dialog to open. `as const` keeps '-' a literal type
      // instead of widening it to string.
      render: (row) => (
        <RowMenu
          label={t('Actions for {name}', { name: row.name })}
          entries={[
            { id: 'name', label: t('Rename') },
            ...(groupsOnly
              ? []
              : [
                  { id: 'admins', label: t('Edit billing group admins…') },
                  '-' as const,
                  { id: 'delete', label: t('Delete billing group') },
                ]),
          ]}
          onSelect={(kind) => setOpen({ kind, group: row })}
        />
      ),
    },
  ]
  // The admins dialog waits for a non-empty `eligible`. `AdminsDialog` drops admins who aren't in
  // `people`, so opening it before the list has loaded would start with nobody selected.
  return (
    <section className="admin-section">
      {!groupsOnly && (
        <header>
          <h3>{t('Billing groups')}</h3>
          <Button variant="primary" icon="24.plus.small" onClick={() => setCreating(true)}>
            {t('Billing group')}
          </Button>
        </header>
      )}
      <p>
        {people &&
          tp(
            people.items.length,
            '{n} person is unassigned. Assign people from People › Change billing group.',
            '{n} people are unassigned. Assign people from People › Change billing group.',
          )}
      </p>
      <Table
        label={t('Billing groups')}
        rows={groups ?? []}
        columns={columns}
        rowKey={({ id }) => id}
        initialSort={{ column: 'name', direction: 'ascending' }}
        empty={t('No billing groups yet')}
      />
      {creating && <NewBillingGroupDialog onClose={() => setCreating(false)} />}
      {group && open.kind === 'name' && (
        <NameDialog
          title={t('Rename billing group')}
          label={t('Billing group name')}
          value={group.name}
          confirm={t('Save')}
          onSave={(name) => run(() => store.admin.updateBillingGroup(group.id, { name }))}
          onClose={close}
        />
      )}
      {group && open.kind === 'admins' && eligible.length > 0 && (
        <AdminsDialog
          title={t('Billing group admins')}
          people={eligible}
          admins={group.admins}
          onSave={(change) =>
            run(async () => {
              // Reads the groups again when saving, because the stored row may be out of date.
              // Suppose the dialog opened with A and B, another admin added C, and the user
              // replaced B with D: the user's changes are then applied to A, B and C, which keeps
              // C as long as C is eligible.
              const all = await store.admin.billingGroups(orgId)
              // If the group is no longer in the list, the admins from the stored row are used and
              // the update is still sent.
              const { admins } = all.find(({ id }) => id === group.id) ?? group
              return store.admin.updateBillingGroup(group.id, { adminIds: change(admins) })
            }, t('Billing group admins saved'))
          }
          onClose={close}
        />
      )}
      {group && open.kind === 'delete' && (
        <ConfirmDialog
          title={t('Delete {name}?', { name: group.name })}
          body={t('Its people go back to Unassigned, and an admin needs to assign them again.')}
          confirm={t('Delete billing group')}
          destructive
          onConfirm={() =>
            run(() => store.admin.deleteBillingGroup(group.id), t('Deleted {name}', { name: group.name }))
          }
          onClose={close}
        />
      )}
    </section>
  )
}

/**
 * Doesn't set `needsAdmin`, so a name that isn't blank is enough and `adminIds` may be empty. The
 * name arrives trimmed, so the success message shows it as it was sent.
 */
function NewBillingGroupDialog({ onClose }: { onClose: () => void }) {
  const { store, orgId, run } = useAdmin()
  return (
    <NameAndAdminsDialog
      title={t('Create billing group')}
      confirm={t('Create billing group')}
      nameLabel={t('Billing group name')}
      adminsLabel={t('Billing group admins')}
      addAdmins={t('Add admins')}
      onCreate={(input) =>
        run(() => store.admin.createBillingGroup(orgId, input), t('Created {name}', { name: input.name }))
      }
      onClose={onClose}
    />
  )
}
