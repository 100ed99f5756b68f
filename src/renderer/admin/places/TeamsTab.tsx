/*
 * Lists the organisation's teams in a searchable table, where a row's menu moves, hides, shows or
 * restores a team. The search text and the checkbox for deleted teams form one query, which goes
 * both to the list and to the CSV export. Workspaces are loaded separately, to turn a team's
 * `workspaceId` into a name and to offer choices when moving it. Most menu entries save at once
 * through the `teams` part of the store, while moving first keeps the team in `moving` until a
 * workspace is chosen in the dialog.
 */
import { useState } from 'react'
import type { OrgTeam } from '../../../shared/cloud/orgs/records.ts'
import { t, tp, tx } from '../../../shared/i18n/index.ts'
import { daysAgo } from '../../../shared/i18n/times.ts'
import { Badge, Button, Checkbox, SearchField } from '../../design/index.ts'
import { useAdmin, useAdminData, useStorePart } from '../admin-state.ts'
import { ChoiceDialog } from '../dialogs.tsx'
import { placeOptions } from '../people/AddPeopleDialog.tsx'
import { compareByNumber, compareByText, RowMenu, Table, type TableColumn } from '../Table.tsx'

/**
 * Keyed by the values of `orgAccess`. The texts stay in English here and pass through `t` when a
 * cell is rendered, not when the module loads.
 */
const ORG_ACCESS = {
  none: 'Invited people',
  viewer: 'Organization can view',
  editor: 'Organization can edit',
}

export function TeamsTab() {
  const { store, orgId, run, now, exportCsv } = useAdmin()
  const teams = useStorePart('teams')
  const [text, setText] = useState('')
  const [deleted, setDeleted] = useState(false)
  const [moving, setMoving] = useState<OrgTeam>()
  // This object is new on each render, so the request below depends on `text` and `deleted`
  // instead of on `query`, which would count as changed every time. A new filter that can vary
  // must also be added to that dependency list. Hidden teams are always requested and get a badge
  // in the table.
  const query = { text, includeHidden: true, includeDeleted: deleted }
  const { data: rows } = useAdminData(() => store.admin.teams(orgId, query), [orgId, text, deleted])
  const { data: workspaces = [] } = useAdminData(() => store.admin.workspaces(orgId), [orgId])
  // Gives undefined for a team without a workspace, and also while the workspaces are still
  // loading. The cell shows a dash in both cases.
  const placeOf = ({ workspaceId }: OrgTeam) => workspaces.find(({ id }) => id === workspaceId)?.name

  // 'move' only opens the dialog. The ids that reach the last branch, 'visible' and 'hidden', are
  // themselves the values saved as `visibility`. A new menu entry therefore needs its own branch
  // before it, or its id would be sent as a visibility.
  const onMenu = (team: OrgTeam, id: string) => {
    if (id === 'move') setMoving(team)
    else if (id === 'restore')
      void run(() => teams.restore(team.id), t('Restored {name}', { name: team.name }))
    else void run(() => teams.update(team.id, { visibility: id as OrgTeam['visibility'] }), t('Team changed'))
  }
  const columns: TableColumn<OrgTeam>[] = [
    {
      id: 'name',
      label: t('Name'),
      width: 'minmax(200px, 2fr)',
      compare: compareByText(({ name }) => name),
      render: ({ name, visibility, deletedAt }) => (
        <span className="admin-name">
          {name} {visibility === 'hidden' && <Badge>{t('Hidden')}</Badge>}
          {deletedAt !== null && <Badge tone="danger">{tx('state', 'Deleted')}</Badge>}
        </span>
      ),
    },
    {
      id: 'owner',
      label: t('Owner'),
      compare: compareByText(({ ownerName }) => ownerName),
      render: ({ ownerName }) => ownerName,
    },
    {
      id: 'access',
      label: t('Access'),
      width: 160,
      compare: compareByText(({ orgAccess }) => orgAccess),
      // Sorting compares the raw `orgAccess` value, not the label shown here. In alphabetical
      // order the values run editor, none, viewer, whereas the English label for none, "Invited
      // people", would come first.
      render: ({ orgAccess }) => <span className="admin-quiet">{t(ORG_ACCESS[orgAccess])}</span>,
    },
    {
      id: 'workspace',
      label: t('Workspace'),
      compare: compareByText(placeOf),
      render: (team) => <span className="admin-quiet">{placeOf(team) ?? '—'}</span>,
    },
    {
      id: 'members',
      label: t('Members'),
      width: 76,
      compare: compareByNumber(({ memberCount }) => memberCount),
      render: ({ memberCount }) => memberCount,
    },
    {
      id: 'files',
      label: t('Files'),
      width: 64,
      compare: compareByNumber(({ fileCount }) => fileCount),
      render: ({ fileCount }) => fileCount,
    },
    {
      id: 'edited',
      label: t('Last edited'),
      width: 110,
      compare: compareByNumber(({ lastEditedAt }) => lastEditedAt),
      render: ({ lastEditedAt }) => <span className="admin-quiet">{daysAgo(lastEditedAt, now())}</span>,
    },
    {
      id: 'menu',
      label: '',
      width: 32,
      align: 'end',
      // A deleted team can only be restored. Other teams can be moved, and get whichever
      // visibility entry differs from their current state.
      render: (team) => (
        <RowMenu
          label={t('Actions for {name}', { name: team.name })}
          entries={
            team.deletedAt === null
              ? [
                  { id: 'move', label: t('Change workspace…') },
                  team.visibility === 'hidden'
                    ? { id: 'visible', label: t('Show to everyone') }
                    : { id: 'hidden', label: t('Hide from others') },
                ]
              : [{ id: 'restore', label: t('Restore') }]
          }
          onSelect={(id) => onMenu(team, id)}
        />
      ),
    },
  ]
  // `rows` stays undefined until the first result arrives. That is how the empty table tells
  // "Loading…" from "No teams match", and why the team count is missing at first.
  return (
    <>
      <div className="admin-toolbar">
        <SearchField value={text} onChange={setText} placeholder={t('Search teams')} />
        <Checkbox label={t('Deleted teams too')} checked={deleted} onChange={setDeleted} />
        <span />
        <span className="admin-quiet">{rows && tp(rows.length, '{n} team', '{n} teams')}</span>
        <Button icon="24.download" onClick={() => exportCsv('teams', query)}>
          {t('Export')}
        </Button>
      </div>
      <Table
        label={t('Teams')}
        rows={rows ?? []}
        columns={columns}
        rowKey={({ id }) => id}
        muted={({ deletedAt }) => deletedAt !== null}
        initialSort={{ column: 'name', direction: 'ascending' }}
        empty={rows ? t('No teams match') : t('Loading…')}
      />
      {moving && (
        <ChoiceDialog
          title={t('Change workspace for {who}', { who: moving.name })}
          label={t('Workspace')}
          choices={placeOptions(workspaces)}
          value={moving.workspaceId ?? ''}
          onSave={(id) =>
            run(() => teams.update(moving.id, { workspaceId: id || null }), t('Workspace changed'))
          }
          onClose={() => setMoving(undefined)}
        />
      )}
    </>
  )
}
