/*
 * Shows the drafts of removed people in one table and moves the selected ones to a team or deletes
 * them. The store returns the drafts grouped by former owner, and they are flattened into one row
 * per file that carries the owner's details. `selection` holds file keys, and `keys` narrows it to
 * drafts that are in the loaded list. The buttons, the dialog texts and both store calls work from
 * `keys`, so they agree on which files are meant.
 */
import { useState } from 'react'
import type { OrgFile } from '../../../shared/cloud/orgs/records.ts'
import { t, tp } from '../../../shared/i18n/index.ts'
import { daysAgo } from '../../../shared/i18n/times.ts'
import { Button } from '../../design/index.ts'
import { useAdmin, useAdminData } from '../admin-state.ts'
import { ChoiceDialog, ConfirmDialog } from '../dialogs.tsx'
import { compareByNumber, compareByText, Table, type TableColumn } from '../Table.tsx'

/**
 * A file together with its former owner's display name and the time the owner was removed, so that
 * the table can sort and show both without looking up the owner.
 */
type Draft = OrgFile & { owner: string; removedAt: number }

/**
 * Lists the drafts of users who were removed from the organisation. These drafts can't be opened until an admin moves
 * them to a team.
 */
export function UnassignedDraftsTab() {
  const { store, orgId, run, now } = useAdmin()
  const [selection, setSelection] = useState<ReadonlySet<string>>(new Set())
  const [open, setOpen] = useState<'move' | 'delete'>()
  const { data } = useAdminData(() => store.admin.unassignedDrafts(orgId), [orgId])
  // Includes hidden teams, so drafts can be moved to those as well.
  const { data: teams = [] } = useAdminData(() => store.admin.teams(orgId, { includeHidden: true }), [orgId])
  // Two owners with 2 and 3 files give 5 rows, and an owner without files gives none. The owner's
  // email stands in when there is no name. The added fields come after the spread, so they win
  // over fields of the same name in the file.
  const drafts = (data ?? []).flatMap(({ owner, files }): Draft[] =>
    files.map((file) => ({ ...file, owner: owner.name ?? owner.email, removedAt: owner.removedAt })),
  )
  // Nothing here clears `selection` after a move or deletion, so it can still hold keys of drafts
  // that have left the list. With a, b and c selected and a list that now holds b, c and d, the
  // result is b and c. The buttons are disabled again once none of the selected drafts remain.
  const keys = drafts.filter(({ key }) => selection.has(key)).map(({ key }) => key)
  const columns: TableColumn<Draft>[] = [
    {
      id: 'name',
      label: t('Name'),
      width: 'minmax(200px, 2fr)',
      compare: compareByText(({ name }) => name),
      render: ({ name }) => name,
    },
    {
      id: 'owner',
      label: t('Former owner'),
      width: 'minmax(160px, 1.5fr)',
      compare: compareByText(({ owner }) => owner),
      render: ({ owner }) => owner,
    },
    {
      id: 'edited',
      label: t('Last edited'),
      width: 120,
      compare: compareByNumber(({ updatedAt }) => updatedAt),
      render: ({ updatedAt }) => <span className="admin-quiet">{daysAgo(updatedAt, now())}</span>,
    },
    {
      id: 'removed',
      label: t('Owner removed'),
      width: 120,
      compare: compareByNumber(({ removedAt }) => removedAt),
      render: ({ removedAt }) => <span className="admin-quiet">{daysAgo(removedAt, now())}</span>,
    },
  ]
  // A ready-made phrase such as "1 file" or "3 files", so that the messages below that contain it
  // don't each need singular and plural forms.
  const files = tp(keys.length, '{n} file', '{n} files')
  // Both dialogs use the current `keys`. The move dialog starts with `null` as its value, so no
  // team is suggested for the drafts.
  return (
    <>
      <div className="admin-toolbar">
        <p>{t('Drafts of people who were removed. Move them to a team, or delete them for good.')}</p>
        <Button disabled={keys.length === 0} onClick={() => setOpen('move')}>
          {t('Move to team…')}
        </Button>
        <Button
          variant="destructive-secondary"
          disabled={keys.length === 0}
          onClick={() => setOpen('delete')}
        >
          {t('Delete…')}
        </Button>
      </div>
      <Table
        label={t('Unassigned drafts')}
        rows={drafts}
        columns={columns}
        rowKey={({ key }) => key}
        selection={selection}
        onSelectionChange={setSelection}
        empty={data ? t('No drafts are waiting') : t('Loading…')}
      />
      {open === 'move' && (
        <ChoiceDialog
          title={t('Move {files} to a team', { files })}
          label={t('Team')}
          choices={teams.map(({ id, name }) => ({ value: id, label: name }))}
          value={null}
          confirm={t('Move')}
          onSave={(teamId) =>
            run(
              () => store.admin.moveUnassigned(orgId, { fileKeys: keys, to: { teamId } }),
              t('Moved {files}', { files }),
            )
          }
          onClose={() => setOpen(undefined)}
        />
      )}
      {open === 'delete' && (
        <ConfirmDialog
          title={t('Delete {files}?', { files })}
          body={t('They are gone for good. You can’t undo this.')}
          confirm={t('Delete')}
          destructive
          onConfirm={() =>
            run(() => store.admin.deleteUnassigned(orgId, keys), t('Deleted {name}', { name: files }))
          }
          onClose={() => setOpen(undefined)}
        />
      )}
    </>
  )
}
