/*
 * Shows the calls recorded in the developer logs, if governance is switched on for the
 * organization, and otherwise a note. The outer component makes that decision, so the hooks that
 * need the governance part of the store run only in the inner one. There, a single query object
 * holds all filters: the toolbar controls replace one of its fields at a time, its JSON text is
 * the key of usePagedLog, and a changed key loads the log from the first page again.
 */
import { useState } from 'react'
import { REQUIRES_GOVERNANCE_PLUS } from '../../../shared/cloud/governance.ts'
import type { DeveloperLogEntry, DeveloperLogQuery } from '../../../shared/cloud/orgs/identity-records.ts'
import { t } from '../../../shared/i18n/index.ts'
import { formatDateTime } from '../../../shared/i18n/times.ts'
import { Select, TextInput } from '../../design/index.ts'
import { useAdmin, useGovernance, useStorePart } from '../admin-state.ts'
import { Table, type TableColumn } from '../Table.tsx'
import { LoadMoreButton } from './ActivityTab.tsx'
import { usePagedLog } from './use-paged-log.ts'

/**
 * Maps token types from the service to labels. The same table fills the filter menu and the token
 * column, so a new entry appears in both. The labels are translated where they are used.
 */
const TOKEN_TYPES: Record<string, string> = {
  plan_access_token: 'Plan access token',
  personal_access_token: 'Personal access token',
  oauth_token: 'Connected app',
  session: 'Session',
}
const SOURCES: Record<string, string> = { rest_api: 'REST API', mcp_server: 'MCP server' }
/**
 * The keys are sent as `date_range`, and the initial query must use one of them for the menu to
 * show a selection.
 */
const RANGES: Record<string, string> = {
  LAST_24H: 'Last 24 hours',
  LAST_7D: 'Last 7 days',
  LAST_30D: 'Last 30 days',
}

/**
 * Decides between the log, nothing and a note. The order matters: `on` wins over everything else,
 * and the note about the required plan is reached only if governance is available and its overview
 * is there.
 */
export function DeveloperLogsTab() {
  const { available, on, overview } = useGovernance()
  if (on) return <DeveloperLogs />
  // Without the overview it isn't settled that governance is off, so the note about the plan would
  // be premature.
  if (available && !overview) return null
  const note = available ? t(REQUIRES_GOVERNANCE_PLUS) : t("Developer logs aren't available here.")
  return <p className="admin-note">{note}</p>
}

function DeveloperLogs() {
  const { orgId } = useAdmin()
  const governance = useStorePart('governance')
  const [query, setQuery] = useState<DeveloperLogQuery>({ date_range: 'LAST_7D' })
  const log = usePagedLog(
    JSON.stringify(query),
    async (cursor) => {
      // The first page is requested without a `cursor` field, since spreading null adds nothing.
      // Later pages repeat the same filters together with the cursor.
      const page = await governance.developerLogs(orgId, { ...query, ...(cursor && { cursor }), limit: 50 })
      return { rows: page.items, cursor: page.has_more ? page.cursor : null }
    },
    ({ uuid }) => uuid,
  )
  // Builds a text filter for one field of the query. A field that was never set is shown as empty
  // text, which keeps the input controlled.
  const filter = (key: keyof DeveloperLogQuery, label: string) => (
    <TextInput
      label={label}
      placeholder={label}
      variant="outlined"
      value={String(query[key] ?? '')}
      onChange={(text) => setQuery({ ...query, [key]: text })}
    />
  )
  // Builds a menu for one field of the query. Passing `all` adds a first option with an empty
  // value that stands for no restriction. The time menu omits it, so a date range is always
  // selected.
  const choice = (
    key: keyof DeveloperLogQuery,
    label: string,
    labels: Record<string, string>,
    all?: string,
  ) => (
    <Select
      label={label}
      variant="outlined"
      width={150}
      value={String(query[key] ?? '')}
      options={[
        ...(all ? [{ value: '', label: all }] : []),
        ...Object.entries(labels).map(([value, text]) => ({ value, label: t(text) })),
      ]}
      onChange={(value) => setQuery({ ...query, [key]: value })}
    />
  )
  const columns: TableColumn<DeveloperLogEntry>[] = [
    {
      id: 'at',
      label: t('Time'),
      width: 150,
      // Timestamps are text in this log, so they are parsed to milliseconds before they are
      // formatted.
      render: ({ timestamp }) => <span className="admin-quiet">{formatDateTime(Date.parse(timestamp))}</span>,
    },
    {
      id: 'call',
      label: t('Call'),
      width: 'minmax(180px, 1.6fr)',
      render: ({ action }) => (
        <span className="admin-lines" title={action.event_name}>
          <b>{action.event_name}</b>
          <small>{t(SOURCES[action.event_source] ?? action.event_source)}</small>
        </span>
      ),
    },
    {
      id: 'token',
      label: t('Token'),
      // A token type without a label is shown as the service sent it, so unknown types stay
      // readable.
      render: ({ actor }) => (
        <span className="admin-lines">
          <b>{actor.token_name ?? '—'}</b>
          <small>{t(TOKEN_TYPES[actor.token_type] ?? actor.token_type)}</small>
        </span>
      ),
    },
    {
      id: 'who',
      label: t('Person'),
      render: ({ actor }) => actor.user_name ?? actor.user_email ?? <span className="admin-quiet">—</span>,
    },
    { id: 'file', label: t('File'), width: 90, render: ({ resource }) => resource.name },
    {
      id: 'from',
      label: t('From'),
      width: 130,
      // Missing parts of the place are dropped before joining, so a call with a country but no
      // city shows just the country, without a leading comma.
      render: ({ context }) => (
        <span className="admin-lines">
          <b>{context.ip_address}</b>
          <small>{[context.city, context.country].filter(Boolean).join(', ')}</small>
        </span>
      ),
    },
  ]
  return (
    <>
      <div className="admin-toolbar" data-wrap="">
        {choice('date_range', t('Time'), RANGES)}
        {choice('event_source', t('Source'), SOURCES, t('Every source'))}
        {choice('token_type', t('Token type'), TOKEN_TYPES, t('Every token type'))}
        {filter('token_name', t('Token name'))}
        {filter('user_email', t('Email'))}
        {filter('ip_address', t('IP address'))}
      </div>
      <Table
        label={t('Developer logs')}
        rows={log.rows}
        columns={columns}
        rowKey={({ uuid }) => uuid}
        empty={log.loaded ? t('No calls match') : t('Loading…')}
      />
      <LoadMoreButton {...log} />
    </>
  )
}
