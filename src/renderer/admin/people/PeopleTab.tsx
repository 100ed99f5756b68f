/*
 * Shows the people of an organization in a table with search, filters, selection and export, and
 * opens the dialogs that add or change them. Search text and filters are turned into a query for
 * the store, and the export builds its query in the same way. The menu of a row and the menu of
 * the selection share one builder and one handler, which is given the people concerned. The
 * handler carries out role changes, copying and the removal of an expiration date at once, while
 * other entries open a dialog whose kind is the id of the entry.
 */
import { useState } from 'react'
import type { OrgPerson, OrgRole } from '../../../shared/cloud/orgs/records.ts'
import { t, tp, tx } from '../../../shared/i18n/index.ts'
import { daysAgo, formatDate } from '../../../shared/i18n/times.ts'
import {
  Badge,
  Button,
  copyTextWithToast,
  MenuButton,
  type MenuEntry,
  SearchField,
} from '../../design/index.ts'
import { useAdmin, useAdminData } from '../admin-state.ts'
import { formatCount, nameOf, roleLabel, seatLabel } from '../labels.ts'
import { compareByNumber, compareByText, PersonCell, RowMenu, Table, type TableColumn } from '../Table.tsx'
import { AddPeopleDialog } from './AddPeopleDialog.tsx'
import { createFilterMenu, filterCount, type PeopleFilters, toggleFilter, toPeopleQuery } from './filters.ts'
import { PeopleActionDialog, type PeopleDialogKind } from './PeopleActionDialog.tsx'

const copyEmails = (people: readonly OrgPerson[]) =>
  copyTextWithToast(people.map(({ email }) => email).join(', '))

/** Returns the menu for one or more selected people. An expiration date is offered only if all of them are guests. */
function createPeopleMenu(people: readonly OrgPerson[]): MenuEntry[] {
  // Set only for a single person. Entries that depend on one person's current state use it.
  const only = people.length === 1 ? people[0] : undefined
  // This would also be true for an empty list, but both callers pass at least one person: a row
  // passes its own, and the menu of the selection is shown only if someone is chosen.
  const guests = people.every(({ role }) => role === 'guest')
  // A single person isn't offered the role they already have, so an admin gets "Make member" and
  // "Make guest". Several people may have different roles, so all three are offered.
  const roles = (['admin', 'member', 'guest'] as const).filter((role) => role !== only?.role)
  const makes = { admin: t('Make admin'), member: t('Make member'), guest: t('Make guest') }
  // onMenu interprets these ids: the prefix "role:", "copy" and "expiryRemove" are handled there,
  // and the others must be values of PeopleDialogKind. The dashes separate groups of entries.
  return [
    ...roles.map((role) => ({ id: `role:${role}`, label: makes[role] })),
    '-',
    { id: 'seat', label: t('Change seat…') },
    { id: 'workspace', label: t('Change workspace…') },
    { id: 'billing', label: t('Change billing group…') },
    { id: 'group', label: t('Add to user group…') },
    ...(guests ? ['-' as const, { id: 'expiry', label: t('Set expiration date…') }] : []),
    ...(only?.guestExpiresAt ? [{ id: 'expiryRemove', label: t('Remove expiration date') }] : []),
    '-',
    { id: 'copy', label: only ? t('Copy email address') : t('Copy email addresses') },
    '-',
    { id: 'remove', label: t('Remove from organization…') },
  ]
}

export function PeopleTab() {
  const { store, orgId, run, now, exportCsv } = useAdmin()
  const [text, setText] = useState('')
  const [filters, setFilters] = useState<PeopleFilters>({})
  // Holds ids rather than people, so that a reloaded list with new objects still matches the
  // selection.
  const [selection, setSelection] = useState<ReadonlySet<string>>(new Set())
  // Keeps the people for whom the menu entry was chosen. Later changes to the selection or the
  // list don't alter whom the open dialog acts on.
  const [dialog, setDialog] = useState<{ kind: PeopleDialogKind; people: readonly OrgPerson[] }>()
  const [adding, setAdding] = useState(false)
  // The time is read inside the loader and left out of the dependencies, because a time that moves
  // on with each render would make them differ each time.
  const { data } = useAdminData(
    () => store.admin.people(orgId, toPeopleQuery(filters, text, now())),
    [orgId, filters, text],
  )
  // Workspaces and billing groups start as empty lists, so the filter menu and the name lookup
  // work before they have loaded.
  const { data: workspaces = [] } = useAdminData(() => store.admin.workspaces(orgId), [orgId])
  const { data: billing = [] } = useAdminData(() => store.admin.billingGroups(orgId), [orgId])
  const { data: settings } = useAdminData(() => store.admin.settings(orgId), [orgId])
  // Empty both while loading and when nobody matches. The table text and the count in the toolbar
  // check data to tell these apart.
  const people = data?.items ?? []
  // Selected people whom the current search or filters hide are left out. If three are selected
  // and a search leaves one of them, the toolbar says 1 selected and the menu acts on that one;
  // the others count again once they are listed.
  const chosen = people.filter(({ id }) => selection.has(id))
  // One lookup serves both columns. Billing groups come second, so if an id were in both lists,
  // the billing group's name would be used.
  const placeName = new Map([...workspaces, ...billing].map(({ id, name }) => [id, name]))

  // Changes the role without asking first, for all the given people in one request.
  const become = (who: readonly OrgPerson[], role: OrgRole) => {
    const [first] = who
    const values = {
      name: first && who.length === 1 ? nameOf(first) : tp(who.length, '{n} person', '{n} people'),
    }
    // Each role has a full sentence of its own, since translations can't be pieced together from a
    // role name. The new role then picks the message.
    const done = {
      admin: t('{name} is now an admin', values),
      member: t('{name} is now a member', values),
      guest: t('{name} is now a guest', values),
    }
    return run(() => store.admin.updatePeople(orgId, { userIds: who.map(({ id }) => id), role }), done[role])
  }
  // The order of the checks matters: the last branch takes every id not handled before it and
  // casts it to a dialog kind. A new entry that acts at once needs its own branch above that one.
  const onMenu = (who: readonly OrgPerson[], id: string) => {
    // "role:" has five characters, so "role:admin" gives "admin".
    if (id.startsWith('role:')) void become(who, id.slice(5) as OrgRole)
    else if (id === 'copy') void copyEmails(who)
    else if (id === 'expiryRemove')
      void run(
        async () =>
          store.governance?.setGuestExpiration(
            orgId,
            who.map((one) => one.id),
            null,
          ),
        t('Expiration date removed'),
      )
    else setDialog({ kind: id as PeopleDialogKind, people: who })
  }

  const columns: TableColumn<OrgPerson>[] = [
    {
      id: 'name',
      label: t('Name'),
      width: 'minmax(220px, 2.4fr)',
      compare: compareByText(nameOf),
      // People whose entry is still pending are marked as invited; the table also shows their rows
      // muted.
      render: (person) => (
        <PersonCell person={person} badge={person.pending && <Badge>{t('Invited')}</Badge>} />
      ),
    },
    {
      id: 'role',
      label: t('Role'),
      width: 90,
      compare: compareByText(({ role }) => role),
      render: ({ role }) => (
        <span className={role === 'admin' ? undefined : 'admin-quiet'}>{roleLabel(role)}</span>
      ),
    },
    {
      id: 'seat',
      label: t('Seat'),
      width: 90,
      compare: compareByText(({ seat }) => seatLabel(seat)),
      render: ({ seat }) => seatLabel(seat),
    },
    {
      id: 'workspace',
      label: t('Workspace'),
      compare: compareByText(({ workspaceId }) => placeName.get(workspaceId ?? '')),
      // The dash stands for people without a workspace, and also appears until the workspace names
      // have loaded.
      render: ({ workspaceId }) => (
        <span className="admin-quiet">{placeName.get(workspaceId ?? '') ?? '—'}</span>
      ),
    },
    {
      id: 'billing',
      label: t('Billing group'),
      compare: compareByText(({ billingGroupId }) => placeName.get(billingGroupId ?? '')),
      render: ({ billingGroupId }) => (
        <span className="admin-quiet">{placeName.get(billingGroupId ?? '') ?? '—'}</span>
      ),
    },
    {
      id: 'active',
      label: t('Last active'),
      width: 120,
      compare: compareByNumber(({ lastActiveAt }) => lastActiveAt),
      // Also shows when a guest's access ends, but sorting this column looks only at the last
      // activity.
      render: ({ lastActiveAt, guestExpiresAt }) => (
        <span className="admin-quiet">
          {daysAgo(lastActiveAt, now())}
          {guestExpiresAt && <small>{t('Until {date}', { date: formatDate(guestExpiresAt) })}</small>}
        </span>
      ),
    },
    {
      id: 'menu',
      label: '',
      width: 32,
      align: 'end',
      // The menu acts on this row's person alone, whatever is selected. The entries are a
      // function, so they can be built from the person when needed.
      render: (person) => (
        <RowMenu
          label={t('Actions for {name}', { name: nameOf(person) })}
          entries={() => createPeopleMenu([person])}
          onSelect={(id) => onMenu([person], id)}
        />
      ),
    },
  ]
  // Counts the filters only. The search text isn't included, and the Clear button leaves it in
  // place.
  const count = filterCount(filters)
  return (
    <>
      <div className="admin-toolbar">
        <SearchField value={text} onChange={setText} placeholder={t('Search people')} />
        <MenuButton
          label={t('Filter')}
          entries={() => createFilterMenu(filters, workspaces, billing)}
          onSelect={(id) => setFilters(toggleFilter(filters, id))}
          className="admin-menu-button"
        >
          {count > 0 ? t('Filter · {n}', { n: count }) : t('Filter')}
        </MenuButton>
        {count > 0 && (
          <Button variant="ghost" onClick={() => setFilters({})}>
            {t('Clear')}
          </Button>
        )}
        <span />
        {chosen.length > 0 ? (
          <>
            <span className="admin-quiet">{t('{n} selected', { n: formatCount(chosen.length) })}</span>
            <MenuButton
              label={tx('do', 'Change')}
              entries={() => createPeopleMenu(chosen)}
              onSelect={(id) => onMenu(chosen, id)}
              align="end"
              className="admin-menu-button"
            >
              {tx('do', 'Change')}
            </MenuButton>
          </>
        ) : (
          <span className="admin-quiet">{data && tp(people.length, '{n} person', '{n} people')}</span>
        )}
        <Button icon="24.download" onClick={() => exportCsv('people', toPeopleQuery(filters, text, now()))}>
          {t('Export')}
        </Button>
        <Button variant="primary" icon="24.plus.small" onClick={() => setAdding(true)}>
          {t('Add people')}
        </Button>
      </div>
      <Table
        label={t('People')}
        rows={people}
        columns={columns}
        rowKey={({ id }) => id}
        selection={selection}
        onSelectionChange={setSelection}
        muted={({ pending }) => pending}
        initialSort={{ column: 'name', direction: 'ascending' }}
        empty={data ? t('No people match') : t('Loading…')}
      />
      {adding && (
        <AddPeopleDialog
          workspaces={workspaces}
          billing={billing}
          defaultSeat={settings?.defaultSeat ?? 'view'}
          onClose={() => setAdding(false)}
        />
      )}
      {dialog && (
        <PeopleActionDialog
          {...dialog}
          workspaces={workspaces}
          billing={billing}
          onClose={() => setDialog(undefined)}
        />
      )}
    </>
  )
}
