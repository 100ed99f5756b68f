/*
 * Lists the user groups of an organization and lets admins create, rename, fill and delete them.
 * The outer component mounts the panel only if the store has the part for groups, which the
 * panel's hooks ask for. The panel loads groups and people and remembers just the id of the opened
 * group, so its dialog receives the group from the latest list. That dialog shows the members or,
 * in their place, a second dialog for renaming, adding or deleting, and returns to the members
 * when the second one closes.
 */
import { useState } from 'react'
import type { OrgGroup, OrgPerson, PersonRef } from '../../../shared/cloud/orgs/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { normalizeForSearch } from '../../../shared/store/browse.ts'
import { Button, SearchField } from '../../design/index.ts'
import { useAdmin, useAdminData, useStorePart } from '../admin-state.ts'
import { BusyButton, ConfirmDialog, InfoDialog, NameDialog, PickDialog, toPickItem } from '../dialogs.tsx'
import { nameOf, personName } from '../labels.ts'
import { compareByNumber, compareByText, PersonCell, Table, type TableColumn } from '../Table.tsx'

/**
 * The check sits in a component of its own because hooks can't be called conditionally; the panel
 * can then use the groups part without testing for it.
 */
export function UserGroupsTab() {
  return useAdmin().store.orgs ? (
    <UserGroupsPanel />
  ) : (
    <p className="admin-note">{t("User groups aren't available here.")}</p>
  )
}

function UserGroupsPanel() {
  const { store, orgId, run } = useAdmin()
  const orgs = useStorePart('orgs')
  const [text, setText] = useState('')
  // Id of the group whose dialog is open, or undefined if none is.
  const [open, setOpen] = useState<string>()
  const [creating, setCreating] = useState(false)
  const { data: groups } = useAdminData(() => orgs.groups(orgId), [orgId])
  // Loaded without a query, because the list supplies the names of creators and the candidates for
  // new members.
  const { data: people } = useAdminData(() => store.admin.people(orgId), [orgId])
  // Group names go through the same normalization before they are compared. A blank search keeps
  // all groups.
  const wanted = normalizeForSearch(text.trim())
  // Looked up on each render, so the dialog follows a reloaded list and disappears once the list
  // no longer contains the id.
  const group = groups?.find(({ id }) => id === open)
  // Used both to show and to sort the column, so the order matches the names on screen. The people
  // may still be undefined while they load.
  const creator = ({ createdBy }: OrgGroup) => personName(people?.items, createdBy)
  const columns: TableColumn<OrgGroup>[] = [
    {
      id: 'name',
      label: t('Name'),
      width: 'minmax(220px, 2fr)',
      compare: compareByText(({ name }) => name),
      render: ({ name, description }) => (
        <span className="admin-lines">
          <b>{name}</b>
          {description && <small>{description}</small>}
        </span>
      ),
    },
    {
      id: 'members',
      label: t('Members'),
      width: 120,
      compare: compareByNumber(({ memberCount }) => memberCount),
      render: ({ memberCount }) => memberCount,
    },
    { id: 'by', label: t('Created by'), compare: compareByText(creator), render: creator },
  ]
  return (
    <>
      <div className="admin-toolbar">
        <SearchField value={text} onChange={setText} placeholder={t('Search user groups')} />
        <span />
        <Button variant="primary" icon="24.plus.small" onClick={() => setCreating(true)}>
          {t('Create user group')}
        </Button>
      </div>
      <Table
        label={t('User groups')}
        rows={groups?.filter(({ name }) => normalizeForSearch(name).includes(wanted)) ?? []}
        columns={columns}
        rowKey={({ id }) => id}
        onRowClick={({ id }) => setOpen(id)}
        initialSort={{ column: 'name', direction: 'ascending' }}
        empty={t('No user groups yet')}
      />
      {creating && (
        <NameDialog
          title={t('Create user group')}
          label={t('Group name')}
          confirm={t('Create group')}
          onSave={(name) => run(() => orgs.createGroup(orgId, { name }), t('Created {name}', { name }))}
          onClose={() => setCreating(false)}
        />
      )}
      {group && <GroupDialog group={group} people={people?.items ?? []} onClose={() => setOpen(undefined)} />}
    </>
  )
}

interface GroupDialogProps {
  group: OrgGroup
  /**
   * Candidates for the group. Its current members come from the group itself.
   */
  people: readonly OrgPerson[]
  onClose: () => void
}

/**
 * Only one dialog is rendered at a time: each second step returns early in place of the member
 * list. All hooks stand above these returns, so that their order is the same whichever dialog is
 * shown.
 */
function GroupDialog({ group, people, onClose }: GroupDialogProps) {
  const { run } = useAdmin()
  const orgs = useStorePart('orgs')
  // The open second step, or undefined while the members are shown.
  const [second, setSecond] = useState<'rename' | 'add' | 'delete'>()
  const back = () => setSecond(undefined)
  // Saving a new name passes no success message to run, unlike the other actions in this dialog.
  if (second === 'rename')
    return (
      <NameDialog
        title={t('Rename user group')}
        label={t('Group name')}
        value={group.name}
        confirm={t('Save')}
        onSave={(name) => run(() => orgs.updateGroup(group.id, { name }))}
        onClose={back}
      />
    )
  if (second === 'add') {
    // People who were invited but are still pending are left out, as are current members. Of three
    // people, one pending and one already in the group, only the third is offered.
    const members = new Set(group.members.map(({ id }) => id))
    return (
      <PickDialog
        title={t('Add people to {name}', { name: group.name })}
        items={people.filter(({ id, pending }) => !pending && !members.has(id)).map(toPickItem)}
        confirm={t('Add')}
        min={1}
        onSave={(add) => run(() => orgs.setGroupMembers(group.id, { add }), t('Added to group'))}
        onClose={back}
      />
    )
  }
  // Closing this step leads back to the members. The group's dialog itself goes away when the
  // panel no longer finds the group in its list.
  if (second === 'delete')
    return (
      <ConfirmDialog
        title={t('Delete {name}?', { name: group.name })}
        body={t('People in the group keep their own access; access given through the group is removed.')}
        confirm={t('Delete group')}
        destructive
        onConfirm={() => run(() => orgs.deleteGroup(group.id), t('Group deleted'))}
        onClose={back}
      />
    )
  const columns: TableColumn<PersonRef>[] = [
    {
      id: 'name',
      label: t('Name'),
      compare: compareByText(nameOf),
      render: (person) => <PersonCell person={person} />,
    },
    {
      id: 'remove',
      label: '',
      width: 90,
      align: 'end',
      // Removes a single member without asking first. Only the id to remove is sent, not the
      // remaining members.
      render: ({ id }) => (
        <BusyButton
          variant="ghost"
          onClick={() => run(() => orgs.setGroupMembers(group.id, { remove: [id] }), t('Removed from group'))}
        >
          {t('Remove')}
        </BusyButton>
      ),
    },
  ]
  return (
    <InfoDialog
      title={group.name}
      size="large"
      onClose={onClose}
      more={
        <>
          <Button variant="destructive-secondary" onClick={() => setSecond('delete')}>
            {t('Delete group')}
          </Button>
          <Button onClick={() => setSecond('rename')}>{t('Rename')}</Button>
          <Button onClick={() => setSecond('add')}>{t('Add people')}</Button>
        </>
      }
    >
      {group.description && <p className="admin-note">{group.description}</p>}
      <Table
        label={t('Group members')}
        rows={group.members}
        columns={columns}
        rowKey={({ id }) => id}
        initialSort={{ column: 'name', direction: 'ascending' }}
        empty={t('No members yet')}
      />
    </InfoDialog>
  )
}
