/*
 * Manages the plugins or widgets of an organisation in three tables: requests from members,
 * approvals, and privately published extensions. One call loads the data of all three for the
 * selected kind, and switching the kind loads it again. If the admin manages a single workspace,
 * requests and approvals are narrowed to it after loading, and removing an approval affects only
 * that workspace. The dialogs for adding, reviewing and removing are each opened by a piece of
 * state here and closed by clearing it.
 */
import { useState } from 'react'
import type {
  ExtensionKind,
  PluginRequest,
  PrivatePlugin,
} from '../../../shared/cloud/orgs/library-plugin-records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { daysAgo } from '../../../shared/i18n/times.ts'
import { Badge, Button, SegmentedControl } from '../../design/index.ts'
import { useAdmin, useAdminData, useStorePart } from '../admin-state.ts'
import { ConfirmDialog } from '../dialogs.tsx'
import { nameOf } from '../labels.ts'
import { compareByNumber, compareByText, RowMenu, Table, type TableColumn } from '../Table.tsx'
import { type GroupedApproval, groupApprovalsByPlugin } from './plugin-approvals.ts'
import { AddPluginDialog, ReviewDialog } from './plugin-dialogs.tsx'
import { useOrganisationNames } from './use-names.ts'

/**
 * Any state other than pending and approved shows as declined, so a new state needs its own case
 * here.
 */
function StateBadge({ state }: Pick<PluginRequest, 'state'>) {
  if (state === 'pending') return <Badge tone="brand">{t('Pending')}</Badge>
  if (state === 'approved') return <Badge tone="success">{t('Approved')}</Badge>
  return <Badge>{t('Declined')}</Badge>
}

export function PluginsTab() {
  const { orgId, run, now, workspace, onTryPlugin } = useAdmin()
  const extensions = useStorePart('plugins')
  const [kind, setKind] = useState<ExtensionKind>('plugin')
  const [adding, setAdding] = useState(false)
  // Stores the id, not the request, so the dialog gets the current entry from the loaded list on
  // each render.
  const [reviewed, setReviewed] = useState<string>()
  // The private plugin whose removal waits for confirmation.
  const [leaving, setLeaving] = useState<PrivatePlugin>()
  const names = useOrganisationNames()
  const { data } = useAdminData(() => extensions.admin(orgId, kind), [orgId, kind])
  // An organisation admin sees every approval. A workspace admin sees those for the whole
  // organisation and those that include their workspace.
  const inView = ({ org, workspaceIds }: GroupedApproval) =>
    !workspace || org || workspaceIds.includes(workspace.id)
  // Grouping comes before filtering, so a row that stays keeps all its workspace ids. For an admin
  // of w1, a plugin approved for w1 and w2 still lists both.
  const approved = groupApprovalsByPlugin(data?.approved ?? []).filter(inView)
  const requests = (data?.requests ?? []).filter(
    ({ workspaceId }) => !workspace || workspaceId === workspace.id,
  )
  // Undefined if no row was clicked or if the request is no longer in the list; in both cases no
  // dialog is shown.
  const request = requests.find(({ id }) => id === reviewed)
  // An approval for the organisation hides the single workspaces: with org true and workspaceIds
  // ['w1'], the cell says "Everyone".
  const whom = ({ org, workspaceIds }: GroupedApproval) =>
    org ? t('Everyone') : workspaceIds.map(names.wsName).join(', ')

  // One row can stand for several approvals, and each is removed by its own call. For an
  // organisation admin, a row with org true and workspaces w1 and w2 takes three calls: one
  // without a workspace id, then one for w1 and one for w2.
  const remove = ({ pluginId, org, workspaceIds, name }: GroupedApproval) =>
    run(
      async () => {
        // Returns before the calls below, so a workspace admin leaves the approvals of other
        // workspaces alone.
        if (workspace) return extensions.unapprove(orgId, pluginId, workspace.id, kind)
        if (org) await extensions.unapprove(orgId, pluginId, undefined, kind)
        // The calls run one after another. If one fails, the later ones aren't made, the earlier
        // removals stay, and the success message isn't due.
        for (const id of workspaceIds) await extensions.unapprove(orgId, pluginId, id, kind)
      },
      t('Removed {name}', { name }),
    )

  const approvedColumns: TableColumn<GroupedApproval>[] = [
    {
      id: 'name',
      label: t('Name'),
      width: 'minmax(200px, 2fr)',
      compare: compareByText(({ name }) => name),
      render: ({ name, pluginId }) => (
        <span className="admin-lines">
          <b>{name}</b>
          <small>{pluginId}</small>
        </span>
      ),
    },
    { id: 'for', label: t('Approved for'), width: 'minmax(160px, 2fr)', render: whom },
    {
      id: 'added',
      label: t('Added'),
      width: 120,
      compare: compareByNumber(({ addedAt }) => addedAt),
      // The date is that of the first approval, because grouping keeps the smallest addedAt.
      render: ({ addedAt }) => <span className="admin-quiet">{daysAgo(addedAt, now())}</span>,
    },
    {
      id: 'menu',
      label: '',
      width: 32,
      align: 'end',
      render: (row) =>
        // admins of a workspace can't remove an approval that applies to the whole organisation
        !(workspace && row.org) && (
          <RowMenu
            label={t('Actions for {name}', { name: row.name })}
            entries={[{ id: 'remove', label: t('Remove approval') }]}
            onSelect={() => void remove(row)}
          />
        ),
    },
  ]
  // Answered requests stay in this table, muted, and can still be opened to read the answer.
  const requestColumns: TableColumn<PluginRequest>[] = [
    {
      id: 'name',
      label: t('Name'),
      width: 'minmax(160px, 1.4fr)',
      compare: compareByText(({ name }) => name),
      render: ({ name }) => name,
    },
    {
      id: 'by',
      label: t('Requested by'),
      compare: compareByText(({ requestedBy }) => nameOf(requestedBy)),
      render: ({ requestedBy }) => nameOf(requestedBy),
    },
    {
      id: 'reason',
      label: t('Message'),
      width: 'minmax(160px, 2fr)',
      // The title repeats the full message in case the cell cuts it off. An empty message shows as
      // a dash.
      render: ({ reason }) => (
        <span className="admin-quiet" title={reason}>
          {reason || '—'}
        </span>
      ),
    },
    {
      id: 'at',
      label: t('Requested'),
      width: 110,
      compare: compareByNumber(({ createdAt }) => createdAt),
      render: ({ createdAt }) => <span className="admin-quiet">{daysAgo(createdAt, now())}</span>,
    },
    {
      id: 'state',
      label: t('Status'),
      width: 90,
      compare: compareByText(({ state }) => state),
      // The column sorts by the raw state and not by the translated label, so the order is the
      // same in every language.
      render: ({ state }) => <StateBadge state={state} />,
    },
  ]
  // These rows aren't narrowed to the admin's workspace, unlike the two tables above.
  const privateColumns: TableColumn<PrivatePlugin>[] = [
    {
      id: 'name',
      label: t('Name'),
      width: 'minmax(200px, 2fr)',
      compare: compareByText(({ name }) => name),
      render: ({ name, description }) => (
        <span className="admin-lines" title={description}>
          <b>{name}</b>
          <small>{description}</small>
        </span>
      ),
    },
    { id: 'by', label: t('Published by'), render: ({ publishedBy }) => publishedBy.name },
    {
      id: 'updated',
      label: t('Updated'),
      width: 120,
      compare: compareByNumber(({ updatedAt }) => updatedAt),
      render: ({ updatedAt }) => <span className="admin-quiet">{daysAgo(updatedAt, now())}</span>,
    },
    {
      id: 'menu',
      label: '',
      width: onTryPlugin ? 112 : 32,
      align: 'end',
      // The two actions are independent: trying a plugin needs the onTryPlugin callback, removing
      // it needs canManage on that plugin. The column is wider when the callback exists, to make
      // room for the button.
      render: (plugin) => (
        <>
          {onTryPlugin && <Button onClick={() => onTryPlugin(plugin)}>{t('Try it')}</Button>}
          {plugin.canManage && (
            <RowMenu
              label={t('Actions for {name}', { name: plugin.name })}
              entries={[{ id: 'remove', label: t('Remove') }]}
              onSelect={() => setLeaving(plugin)}
            />
          )}
        </>
      ),
    },
  ]
  // Before the data arrives the lists are empty as well, so the tables must say "Loading…" and not
  // that there is nothing.
  const empty = (text: string) => (data ? text : t('Loading…'))
  const plugins = kind === 'plugin'
  return (
    <div className="admin-scroll">
      <div className="admin-toolbar">
        <SegmentedControl
          label={t('Kind')}
          value={kind}
          options={[
            { value: 'plugin', label: t('Plugins') },
            { value: 'widget', label: t('Widgets') },
          ]}
          onChange={setKind}
        />
        <span />
        <Button variant="primary" icon="24.plus.small" onClick={() => setAdding(true)}>
          {plugins ? t('Add plugin') : t('Add widget')}
        </Button>
      </div>
      <section className="admin-section" data-first="">
        <header>
          <h3>{t('Requests')}</h3>
        </header>
        <Table
          label={t('Requests')}
          rows={requests}
          columns={requestColumns}
          rowKey={({ id }) => id}
          onRowClick={({ id }) => setReviewed(id)}
          muted={({ state }) => state !== 'pending'}
          empty={empty(t('No requests'))}
        />
      </section>
      <section className="admin-section">
        <header>
          <h3>{plugins ? t('Approved plugins') : t('Approved widgets')}</h3>
        </header>
        <Table
          label={plugins ? t('Approved plugins') : t('Approved widgets')}
          rows={approved}
          columns={approvedColumns}
          rowKey={({ pluginId }) => pluginId}
          initialSort={{ column: 'name', direction: 'ascending' }}
          empty={empty(t('Nothing approved yet'))}
        />
      </section>
      <section className="admin-section">
        <header>
          <h3>{t('Published in your organization')}</h3>
        </header>
        <Table
          label={t('Published in your organization')}
          rows={data?.private ?? []}
          columns={privateColumns}
          rowKey={({ id }) => id}
          empty={empty(t('Nothing published yet'))}
        />
      </section>
      {adding && (
        <AddPluginDialog
          kind={kind}
          workspaceId={workspace?.id}
          names={names}
          onClose={() => setAdding(false)}
        />
      )}
      {leaving && (
        <ConfirmDialog
          title={t('Remove {name}?', { name: leaving.name })}
          body={t('Nobody at {org} can run it any more.', { org: names.orgName })}
          confirm={t('Remove')}
          destructive
          onConfirm={() =>
            run(() => extensions.removePrivate(leaving.id), t('Removed {name}', { name: leaving.name }))
          }
          onClose={() => setLeaving(undefined)}
        />
      )}
      {request && <ReviewDialog request={request} names={names} onClose={() => setReviewed(undefined)} />}
    </div>
  )
}
