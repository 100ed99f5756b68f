/*
 * Shows a single workspace with its settings, members and teams, and saves each change as it is
 * made. The workspace itself comes from the parent, while the people and teams of the whole
 * organisation are loaded here and filtered by `workspaceId`, both for the tables and for the
 * dialogs that add more. Changes take one of two paths: `change` sends a patch that doesn't depend
 * on the current lists, and `changeNow` builds its patch from the latest workspace. `open` names
 * the dialog to show. `limited` hides some settings and narrows who can be added.
 */
import { useState } from 'react'
import type { OrgPerson, OrgTeam, OrgWorkspace } from '../../../shared/cloud/orgs/records.ts'
import type { WorkspacePatch } from '../../../shared/cloud/orgs/workspaces.ts'
import { t } from '../../../shared/i18n/index.ts'
import { Badge, Button, IconButton, ignoreDoubleClick, Switch } from '../../design/index.ts'
import { useAdmin, useAdminData } from '../admin-state.ts'
import { ConfirmDialog, NameDialog, PickDialog, toPickItem } from '../dialogs.tsx'
import { nameOf, seatLabel } from '../labels.ts'
import { SettingsRow } from '../settings/SettingsRow.tsx'
import { describeSharing, WorkspaceSharingDialog } from '../settings/sharing.tsx'
import { compareByNumber, compareByText, PersonCell, Table, type TableColumn } from '../Table.tsx'
import { AdminsDialog } from './AdminsDialog.tsx'
import { useEligibleAdmins } from './NameAndAdminsDialog.tsx'
import { patchLatestWorkspace } from './workspace.ts'

/**
 * The dialogs share this one value, so opening one replaces another. Each name has a matching
 * branch at the end of `WorkspaceDetail`, and a new dialog needs both.
 */
type Open = 'name' | 'admins' | 'sharing' | 'people' | 'teams' | 'delete'

/**
 * The workspace is passed in as a record rather than an id, so what is shown after a save depends
 * on the parent passing an updated one.
 */
interface WorkspaceDetailProps {
  workspace: OrgWorkspace
  /**
   * Without it, the back button isn't shown, as in `WorkspaceSettings`, which has no list to
   * return to.
   */
  onBack?: () => void
  /**
   * Whether the user manages only this workspace. The settings that only admins of the organisation can change are then
   * hidden.
   */
  limited?: boolean
}

export function WorkspaceDetail({ workspace, onBack, limited }: WorkspaceDetailProps) {
  const admin = useAdmin()
  const { store, orgId, run } = admin
  const { id, name } = workspace
  // Undefined means that no dialog is open.
  const [open, setOpen] = useState<Open>()
  // Loads everyone in the organisation, not just the members, because the dialog for adding people
  // needs those outside this workspace.
  const { data: people } = useAdminData(() => store.admin.people(orgId), [orgId])
  // Includes hidden teams, so they appear in the table and can be added too.
  const { data: teams = [] } = useAdminData(() => store.admin.teams(orgId, { includeHidden: true }), [orgId])
  // Only the sharing dialog needs the organisation's settings, and its row is hidden when
  // `limited` is set. In that case this resolves to undefined without a request.
  const { data: settings } = useAdminData(
    async () => (limited ? undefined : store.admin.settings(orgId)),
    [orgId, limited],
  )
  // A narrower list than `people`, without guests and pending invitations. It serves the admins
  // dialog, while the member table and the dialog for adding people use `people`.
  const eligible = useEligibleAdmins()
  // For patches that stay correct whatever the current lists contain: single values such as `name`
  // or `hidden`, and `add` or `remove` entries that name only the affected ids. Lists that are
  // sent in full, `adminIds` and `defaultTeamIds`, go through `changeNow` instead.
  const change = (patch: WorkspacePatch, done = t('Workspace changed')) =>
    run(() => store.admin.updateWorkspace(id, patch), done)
  /**
   * Changes a list of the workspace, such as its admins. Starts from the latest state, so that changes by other admins
   * aren't lost.
   */
  const changeNow = (patchOf: (now: OrgWorkspace) => WorkspacePatch) =>
    run(() => patchLatestWorkspace(admin, workspace, patchOf), t('Workspace changed'))
  const close = () => setOpen(undefined)
  // Empty while the people are loading, so the heading shows 0 until then. People with a pending
  // invitation count as members here.
  const members = people?.items.filter(({ workspaceId }) => workspaceId === id) ?? []
  const own = teams.filter(({ workspaceId }) => workspaceId === id)
  /**
   * Whether a person or team can be added to this workspace. Only admins of the organisation can take them from another
   * workspace.
   */
  const canCome = ({ workspaceId }: Pick<OrgPerson, 'workspaceId'>) =>
    workspaceId !== id && (workspaceId === null || !limited)

  const memberColumns: TableColumn<OrgPerson>[] = [
    {
      id: 'name',
      label: t('Name'),
      width: 'minmax(200px, 2fr)',
      compare: compareByText(nameOf),
      // Pending people are listed with the others, and the badge tells them apart.
      render: (person) => (
        <PersonCell person={person} badge={person.pending && <Badge>{t('Invited')}</Badge>} />
      ),
    },
    { id: 'seat', label: t('Seat'), width: 100, render: ({ seat }) => seatLabel(seat) },
    {
      id: 'remove',
      label: '',
      width: 100,
      align: 'end',
      // Sends just this person's id under `remove`. The other members aren't restated, so a list
      // that is out of date can't undo someone else's change.
      render: (person) => (
        <Button
          variant="ghost"
          onClick={ignoreDoubleClick(() =>
            change({ members: { remove: [person.id] } }, t('Removed {who}', { who: nameOf(person) })),
          )}
        >
          {t('Remove')}
        </Button>
      ),
    },
  ]
  // Reads the workspace passed by the parent, so the switch shows the state as last loaded and
  // isn't flipped in advance here.
  const isDefault = (team: OrgTeam) => workspace.defaultTeamIds.includes(team.id)
  // Takes the id out first and then appends it if `on` is set, so turning on a team that is
  // already a default creates no duplicate. Starting from a and b, turning on b gives a and b,
  // turning on c gives a, b and c, and turning off a leaves b.
  const setDefault = (team: OrgTeam, on: boolean) =>
    changeNow(({ defaultTeamIds }) => ({
      defaultTeamIds: [...defaultTeamIds.filter((one) => one !== team.id), ...(on ? [team.id] : [])],
    }))
  const teamColumns: TableColumn<OrgTeam>[] = [
    {
      id: 'name',
      label: t('Name'),
      width: 'minmax(200px, 2fr)',
      compare: compareByText((team) => team.name),
      render: (team) => team.name,
    },
    {
      id: 'members',
      label: t('Members'),
      width: 100,
      compare: compareByNumber(({ memberCount }) => memberCount),
      render: ({ memberCount }) => memberCount,
    },
    {
      id: 'default',
      label: t('New members join'),
      width: 130,
      // The switch decides whether the team is in `defaultTeamIds`. It doesn't change who is in
      // the team now.
      render: (team) => (
        <Switch
          label={t('New members join {name}', { name: team.name })}
          checked={isDefault(team)}
          onChange={(on) => setDefault(team, on)}
        />
      ),
    },
    {
      id: 'remove',
      label: '',
      width: 100,
      align: 'end',
      // Takes the team out of this workspace with a `remove` entry, in the same way as the button
      // for members. The team itself isn't deleted.
      render: (team) => (
        <Button
          variant="ghost"
          onClick={ignoreDoubleClick(() =>
            change({ teams: { remove: [team.id] } }, t('Removed {who}', { who: team.name })),
          )}
        >
          {t('Remove')}
        </Button>
      ),
    },
  ]
  // The admins dialog waits for `eligible` and the sharing dialog for `settings`, so a click made
  // earlier takes effect once the data arrives. In the `onSave` of `AdminsDialog`, the parameter
  // `change` hides the function of the same name above: there it turns the latest admins into the
  // ids to save. A workspace must keep at least one admin, hence `min={1}`. With `limited`, the
  // rows and buttons that open the admins, sharing and delete dialogs aren't rendered.
  return (
    <div className="admin-scroll">
      <header className="admin-detail-head">
        {onBack && <IconButton icon="24.arrow.left" label={t('All workspaces')} onClick={onBack} />}
        <h3>{name}</h3>
        {workspace.hidden && <Badge>{t('Hidden')}</Badge>}
        <span />
        {!limited && (
          <Button variant="destructive-secondary" onClick={() => setOpen('delete')}>
            {t('Delete workspace')}
          </Button>
        )}
      </header>
      <SettingsRow label={t('Name')} value={name} action={t('Rename')} onChange={() => setOpen('name')} />
      {!limited && (
        <>
          <SettingsRow
            label={t('Workspace admins')}
            value={workspace.admins.map(nameOf).join(', ')}
            onChange={() => setOpen('admins')}
          />
          <SettingsRow
            label={t('Hidden')}
            description={t('A hidden workspace is only shown to its members in All workspaces.')}
            control={
              <Switch
                label={t('Hidden')}
                checked={workspace.hidden}
                onChange={(hidden) => change({ hidden })}
              />
            }
          />
          <SettingsRow
            label={t('Sharing')}
            value={describeSharing(workspace.sharing)}
            onChange={() => setOpen('sharing')}
          />
        </>
      )}
      <section className="admin-section">
        <header>
          <h3>
            {t('Members')} <span>{members.length}</span>
          </h3>
          <Button icon="24.plus.small" onClick={() => setOpen('people')}>
            {t('Add people')}
          </Button>
        </header>
        <div className="admin-boxed">
          <Table
            label={t('Members')}
            rows={members}
            columns={memberColumns}
            rowKey={(person) => person.id}
            initialSort={{ column: 'name', direction: 'ascending' }}
            empty={t('No members yet')}
          />
        </div>
      </section>
      <section className="admin-section">
        <header>
          <h3>
            {t('Teams')} <span>{own.length}</span>
          </h3>
          <Button icon="24.plus.small" onClick={() => setOpen('teams')}>
            {t('Add teams')}
          </Button>
        </header>
        <div className="admin-boxed">
          <Table
            label={t('Teams')}
            rows={own}
            columns={teamColumns}
            rowKey={(team) => team.id}
            initialSort={{ column: 'name', direction: 'ascending' }}
            empty={t('No teams yet')}
          />
        </div>
      </section>
      {open === 'name' && (
        <NameDialog
          title={t('Rename workspace')}
          label={t('Workspace name')}
          value={name}
          confirm={t('Save')}
          onSave={(next) => change({ name: next })}
          onClose={close}
        />
      )}
      {open === 'admins' && eligible.length > 0 && (
        <AdminsDialog
          title={t('Workspace admins')}
          people={eligible}
          admins={workspace.admins}
          min={1}
          onSave={(change) => changeNow(({ admins }) => ({ adminIds: change(admins) }))}
          onClose={close}
        />
      )}
      {open === 'sharing' && settings && (
        <WorkspaceSharingDialog workspace={workspace} org={settings} onClose={close} />
      )}
      {open === 'people' && (
        <PickDialog
          title={t('Add people to {name}', { name })}
          items={people?.items.filter(canCome).map(toPickItem) ?? []}
          confirm={t('Add')}
          min={1}
          onSave={(add) => change({ members: { add } })}
          onClose={close}
        />
      )}
      {open === 'teams' && (
        <PickDialog
          title={t('Add teams to {name}', { name })}
          items={teams
            .filter(canCome)
            .map((team) => ({ id: team.id, label: team.name, sub: team.ownerName ?? undefined }))}
          confirm={t('Add')}
          min={1}
          onSave={(add) => change({ teams: { add } })}
          onClose={close}
        />
      )}
      {open === 'delete' && (
        <ConfirmDialog
          title={t('Delete {name}?', { name })}
          body={t('Its people and teams stay in the organization, without a workspace.')}
          confirm={t('Delete workspace')}
          destructive
          onConfirm={() => run(() => store.admin.deleteWorkspace(id), t('Deleted {name}', { name }))}
          onClose={close}
        />
      )}
    </div>
  )
}
