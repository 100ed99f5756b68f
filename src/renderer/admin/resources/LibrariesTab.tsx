/*
 * Shows an organisation's libraries in a searchable table and opens the settings dialog for the
 * row that is clicked. The search text and the approval filter go into the query, so
 * libraries.list does the filtering and the table shows what it returns. If the admin manages a
 * single workspace, its id goes into the query too and decides what the approval marks say.
 */
import { useState } from 'react'
import type { LibrarySummary } from '../../../shared/cloud/orgs/library-plugin-records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { daysAgo } from '../../../shared/i18n/times.ts'
import { Badge, Checkbox, Icon, SearchField, tooltipProps } from '../../design/index.ts'
import { useAdmin, useAdminData, useStorePart } from '../admin-state.ts'
import { FILE_TYPE_LABEL, formatCount } from '../labels.ts'
import { compareByNumber, compareByText, Table, type TableColumn } from '../Table.tsx'
import { ManageLibraryDialog } from './ManageLibraryDialog.tsx'
import { type OrganisationNames, useOrganisationNames } from './use-names.ts'

interface ApprovedMarkProps {
  library: LibrarySummary
  /** Id of the workspace if the user manages only this workspace, not the whole organisation. */
  workspaceId?: string
  names: OrganisationNames
}

/**
 * Marks approval as seen from where the admin is. With approvals for w1 and w2 but not the
 * organisation, an admin of w1 sees "Approved", an admin of w3 sees no mark, and an organisation
 * admin sees "Approved for" with both names.
 */
function ApprovedMark({ library, workspaceId, names }: ApprovedMarkProps) {
  const { org, workspaceIds } = library.approved
  // An approval for the whole organisation also covers each workspace, so it counts whether or not
  // workspaceId is given.
  const here = org || (workspaceId !== undefined && workspaceIds.includes(workspaceId))
  // Past this line, a mark that isn't "here" can only be an organisation admin's view of at least
  // one approved workspace, so the list of names below isn't empty.
  if (!here && (workspaceId !== undefined || workspaceIds.length === 0)) return null
  const label = here
    ? t('Approved')
    : t('Approved for {names}', { names: workspaceIds.map(names.wsName).join(', ') })
  return (
    <span
      role="img"
      aria-label={label}
      data-part={here ? undefined : ''}
      className="admin-mark"
      {...tooltipProps(label)}
    >
      <Icon name="16.check" />
    </span>
  )
}

export function LibrariesTab() {
  const { orgId, workspace, now } = useAdmin()
  const libraries = useStorePart('orgLibraries')
  const [text, setText] = useState('')
  const [approved, setApproved] = useState(false)
  // Keeps the key of the library and not its row, because the dialog loads the full record itself.
  const [open, setOpen] = useState<string>()
  const names = useOrganisationNames()
  const query = { text, approved, workspaceId: workspace?.id }
  // The dependencies are the query's single values, because the query object is new on every
  // render.
  const { data } = useAdminData(() => libraries.list(orgId, query), [orgId, text, approved, workspace?.id])
  const columns: TableColumn<LibrarySummary>[] = [
    {
      id: 'name',
      label: t('Name'),
      width: 'minmax(200px, 2fr)',
      compare: compareByText(({ name }) => name),
      render: (library) => (
        <span className="admin-name">
          {library.name} <ApprovedMark library={library} workspaceId={workspace?.id} names={names} />
        </span>
      ),
    },
    {
      id: 'team',
      label: t('Team'),
      compare: compareByText(({ teamName }) => teamName),
      render: ({ teamName }) => <span className="admin-quiet">{teamName}</span>,
    },
    {
      id: 'scope',
      label: t('Published to'),
      width: 120,
      compare: compareByText(({ scope }) => scope),
      render: ({ scope }) => (scope === 'org' ? t('Organization') : t('Its team')),
    },
    {
      id: 'defaults',
      label: t('On by default'),
      width: 'minmax(120px, 1fr)',
      // Shows the organisation's defaults only. Workspaces may have settings of their own, which
      // appear in the dialog.
      render: ({ defaultIn }) => (
        <span className="admin-chips">
          {defaultIn.org.map((type) => (
            <Badge key={type}>{t(FILE_TYPE_LABEL[type])}</Badge>
          ))}
        </span>
      ),
    },
    {
      id: 'inserts',
      label: t('Inserts last week'),
      width: 120,
      compare: compareByNumber(({ insertsLastWeek }) => insertsLastWeek),
      render: ({ insertsLastWeek }) => formatCount(insertsLastWeek),
    },
    {
      id: 'published',
      label: t('Published'),
      width: 110,
      compare: compareByNumber(({ lastPublishedAt }) => lastPublishedAt),
      render: ({ lastPublishedAt }) => <span className="admin-quiet">{daysAgo(lastPublishedAt, now())}</span>,
    },
  ]
  // Tells a search without matches from an organisation without libraries. Text made up of spaces
  // alone doesn't count as a search here.
  const none = text.trim() || approved ? t('No libraries match') : t('No libraries yet')
  return (
    <>
      <div className="admin-toolbar">
        <SearchField value={text} onChange={setText} placeholder={t('Search libraries')} />
        <Checkbox label={t('Approved only')} checked={approved} onChange={setApproved} />
      </div>
      <Table
        label={t('Libraries')}
        rows={data ?? []}
        columns={columns}
        rowKey={({ key }) => key}
        onRowClick={({ key }) => setOpen(key)}
        empty={data ? none : t('Loading…')}
      />
      {open && <ManageLibraryDialog libraryKey={open} names={names} onClose={() => setOpen(undefined)} />}
    </>
  )
}
