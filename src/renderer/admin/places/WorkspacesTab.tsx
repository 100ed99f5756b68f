/*
 * Switches between a table of all workspaces and the details of one, and creates new workspaces.
 * `open` holds just an id, and the workspace is looked up in the loaded list on each render, so
 * the details follow that list. `NewWorkspaceDialog` reports the id of a created workspace, which
 * then becomes the open one. `WorkspaceSettings` is a separate entry point for users who manage a
 * single workspace: it skips the table and shows the same details in limited form.
 */
import { useState } from 'react'
import type { OrgWorkspace } from '../../../shared/cloud/orgs/records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { formatDate } from '../../../shared/i18n/times.ts'
import { Badge, Button, Checkbox } from '../../design/index.ts'
import { useAdmin, useAdminData } from '../admin-state.ts'
import { nameOf } from '../labels.ts'
import { compareByNumber, compareByText, Table, type TableColumn } from '../Table.tsx'
import { NameAndAdminsDialog } from './NameAndAdminsDialog.tsx'
import { WorkspaceDetail } from './WorkspaceDetail.tsx'

export function WorkspacesTab() {
  const { store, orgId } = useAdmin()
  const [open, setOpen] = useState<string>()
  const [creating, setCreating] = useState(false)
  const { data: workspaces } = useAdminData(() => store.admin.workspaces(orgId), [orgId])
  // Undefined when nothing is open, and also when the open workspace is missing from the list, for
  // example after it was deleted. The table is shown in both cases.
  const workspace = workspaces?.find(({ id }) => id === open)
  // Hooks must stay above this early return. One placed below it would be skipped while a
  // workspace is open, and React requires the same hooks on each render.
  if (workspace) return <WorkspaceDetail workspace={workspace} onBack={() => setOpen(undefined)} />
  const columns: TableColumn<OrgWorkspace>[] = [
    {
      id: 'name',
      label: t('Name'),
      width: 'minmax(180px, 2fr)',
      compare: compareByText(({ name }) => name),
      render: ({ name, hidden }) => (
        <span className="admin-name">
          {name} {hidden && <Badge>{t('Hidden')}</Badge>}
        </span>
      ),
    },
    {
      id: 'admins',
      label: t('Workspace admins'),
      width: 'minmax(180px, 2fr)',
      render: ({ admins }) => <span className="admin-quiet">{admins.map(nameOf).join(', ')}</span>,
    },
    {
      id: 'members',
      label: t('Members'),
      width: 90,
      compare: compareByNumber(({ memberCount }) => memberCount),
      render: ({ memberCount }) => memberCount,
    },
    {
      id: 'teams',
      label: t('Teams'),
      width: 80,
      compare: compareByNumber(({ teamCount }) => teamCount),
      render: ({ teamCount }) => teamCount,
    },
    {
      id: 'created',
      label: t('Created'),
      width: 120,
      compare: compareByNumber(({ createdAt }) => createdAt),
      render: ({ createdAt }) => <span className="admin-quiet">{formatDate(createdAt)}</span>,
    },
  ]
  return (
    <>
      <div className="admin-toolbar">
        <p>{t('Workspaces group related teams and people. Each person belongs to one workspace.')}</p>
        <Button variant="primary" icon="24.plus.small" onClick={() => setCreating(true)}>
          {t('New workspace')}
        </Button>
      </div>
      <Table
        label={t('Workspaces')}
        rows={workspaces ?? []}
        columns={columns}
        rowKey={({ id }) => id}
        onRowClick={({ id }) => setOpen(id)}
        initialSort={{ column: 'name', direction: 'ascending' }}
        empty={t('No workspaces yet')}
      />
      {creating && <NewWorkspaceDialog onClose={() => setCreating(false)} onCreated={setOpen} />}
    </>
  )
}

interface NewWorkspaceDialogProps {
  onClose: () => void
  /**
   * The id may not be in the parent's list yet. `WorkspacesTab` then keeps showing the table until
   * a loaded list contains it.
   */
  onCreated: (id: string) => void
}

function NewWorkspaceDialog({ onClose, onCreated }: NewWorkspaceDialogProps) {
  const { store, orgId, run } = useAdmin()
  // Kept here because `NameAndAdminsDialog` only collects the name and admins. It also replaces
  // its form, including the checkbox below, while admins are being picked, and the choice survives
  // that because the state lives outside the form.
  const [hidden, setHidden] = useState(false)
  // `needsAdmin` below keeps the form from being confirmed without an admin, so `adminIds` has at
  // least one entry here.
  const create = async (input: { name: string; adminIds: string[] }) => {
    const done = await run(
      () => store.admin.createWorkspace(orgId, { ...input, hidden }),
      t('Created {name}', { name: input.name }),
    )
    // Only a truthy result carries the created workspace, so nothing is opened without one. The
    // result is returned in either case, because the dialog expects the outcome of `onCreate`.
    if (done) onCreated(done.value.id)
    return done
  }
  return (
    <NameAndAdminsDialog
      title={t('New workspace')}
      confirm={t('Create workspace')}
      nameLabel={t('Workspace name')}
      adminsLabel={t('Workspace admin')}
      addAdmins={t('Add workspace admin')}
      needsAdmin
      onCreate={create}
      onClose={onClose}
    >
      <Checkbox label={t('Make it hidden')} checked={hidden} onChange={setHidden} />
      <p className="admin-note">{t('A hidden workspace is only shown to its members in All workspaces.')}</p>
    </NameAndAdminsDialog>
  )
}

/** Shows the settings of a single workspace, for users who manage only this one. */
export function WorkspaceSettings() {
  const { store, orgId, workspace } = useAdmin()
  const { data } = useAdminData(() => store.admin.workspaces(orgId), [orgId])
  // The workspace from `useAdmin` supplies only the id. The full record comes from the loaded
  // list.
  const own = data?.find(({ id }) => id === workspace?.id)
  // Must come before the check of `own`, which is undefined during loading too. In the other
  // order, the message that the workspace isn't available would appear until the list arrives.
  if (!data) return null
  if (!own) return <p className="admin-note">{t("This workspace isn't available.")}</p>
  return <WorkspaceDetail workspace={own} limited />
}
