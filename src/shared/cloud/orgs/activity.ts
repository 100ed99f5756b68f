/** Operations on an organisation's activity log, and CSV exports of its people, teams and activity. */
import { normalizeForSearch } from '../../store/browse.ts'
import { describeEvent, formatUtc, productNameOf, SEAT_LABEL } from './labels.ts'
import { isAdmin, logEvent, type OrgContext, orgEntity, refuse, requireAdminScope } from './org-context.ts'
import { filterPeople, matchesIdFilter } from './people.ts'
import type {
  ActivityEvent,
  ActivityPage,
  ActivityQuery,
  OrgTeam,
  PeopleQuery,
  TeamQuery,
} from './records.ts'

export type ExportKind = 'people' | 'teams' | 'activity'
/**
 * Entries per page when a query has no `limit` or a `limit` of 0.
 */
const PAGE = 100

/**
 * Hidden and deleted teams stay out unless the query sets their flag to exactly true, so a caller
 * who wants them has to ask for each kind.
 */
export function filterTeams(teams: readonly OrgTeam[], query: TeamQuery = {}): OrgTeam[] {
  const text = normalizeForSearch(query.text?.trim() ?? '')
  return teams.filter(
    (team) =>
      normalizeForSearch(team.name).includes(text) &&
      matchesIdFilter(team.workspaceId, query.workspaceId) &&
      (query.includeHidden === true || team.visibility !== 'hidden') &&
      (query.includeDeleted === true || team.deletedAt === null),
  )
}

/**
 * Filters the activity log. `events` must have the newest event first. The result has the same order unless
 * `order` is "asc".
 */
export function filterAndOrderActivity(
  events: readonly ActivityEvent[],
  query: ActivityQuery,
): ActivityEvent[] {
  // The whole address has to match, not a part of it. Once an email is given, events with a null
  // actor drop out, since their side of the comparison is undefined.
  const email = query.email?.trim().toLowerCase()
  // An empty `events` list filters nothing, like a missing one. Both time bounds are inclusive and
  // must be in the unit of `timestamp`, as they are compared directly.
  const found = events.filter(
    ({ action, actor, context, timestamp }) =>
      (!query.events?.length || query.events.includes(action.type)) &&
      (!email || actor?.email.toLowerCase() === email) &&
      (!query.teamId || context.team_id === query.teamId) &&
      timestamp >= (query.startTime ?? 0) &&
      timestamp <= (query.endTime ?? Number.POSITIVE_INFINITY),
  )
  // `reverse` works in place, but `found` is a new array from `filter`, so the log itself keeps
  // its order.
  return query.order === 'asc' ? found.reverse() : found
}

/**
 * Quotes a cell for a CSV file. An apostrophe is put before values that a spreadsheet would run as a formula,
 * because people choose their names themselves.
 */
export function quoteCsvCell(value: string): string {
  // The apostrophe comes first so that it ends up inside the quotes: `=A,"B"` becomes `'=A,"B"`
  // and then `"'=A,""B"""`. A value such as `-5` gets one too.
  const safe = /^[=+\-@\t\r]/.test(value) ? `'${value}` : value
  return /[",\n\r]/.test(safe) ? `"${safe.replaceAll('"', '""')}"` : safe
}

/**
 * The last row ends with a line break as well. Header cells are quoted by the same rules as data.
 */
const joinCsvRows = (rows: readonly (readonly string[])[]): string =>
  rows.map((row) => `${row.map(quoteCsvCell).join(',')}\r\n`).join('')

/**
 * The loose comparison catches undefined as well as null, while 0 is a real time in ms and gives
 * 1970-01-01T00:00:00.000Z.
 */
const formatIsoTime = (time: number | null | undefined): string =>
  time == null ? '' : new Date(time).toISOString()

const TEAM_ACCESS = {
  none: 'Invited people',
  viewer: 'Organization can view',
  editor: 'Organization can edit',
}

export const createActivityOperations = (orgContext: OrgContext) => {
  const { org } = orgContext
  // Builds the map once per export, so that each row needs only a lookup. A null or unknown id
  // gives an empty cell.
  const nameIn = (list: readonly { id: string; name: string }[]) => {
    const names = new Map(list.map(({ id, name }) => [id, name]))
    return (id: string | null) => names.get(id ?? '') ?? ''
  }

  // The keys are also the kinds that `exportCsv` accepts. Each function returns the header row
  // first, and the cells below must keep the order of its columns. None of them checks
  // permissions; `exportCsv` does that before the call.
  const lists = {
    people(query: PeopleQuery) {
      logEvent(orgContext, 'roster_exported', orgEntity(orgContext))
      const workspace = nameIn(org.workspaces)
      const group = nameIn(org.billingGroups)
      const roles = { admin: 'Admin', member: 'Member', guest: 'Guest' }
      return [
        [
          'Name',
          'Email',
          'User type',
          'Seat type',
          'Workspace',
          'Billing group',
          'Last active',
          'Joined',
          '2FA_enabled',
          'Guest access expiration date',
        ],
        ...filterPeople(org.people, query).map((person) => [
          person.name ?? '',
          person.email,
          roles[person.role],
          SEAT_LABEL[person.seat],
          workspace(person.workspaceId),
          group(person.billingGroupId),
          formatIsoTime(person.lastActiveAt),
          formatIsoTime(person.joinedAt),
          String(person.twoFactor === true),
          formatIsoTime(person.guestExpiresAt),
        ]),
      ]
    },
    // Unlike the plain list of teams, the export includes hidden teams by default. The query is
    // spread last, so its own `includeHidden` wins.
    teams(query: TeamQuery) {
      logEvent(orgContext, 'org_team_csv_exported', orgEntity(orgContext))
      const workspace = nameIn(org.workspaces)
      const emails = new Map(org.people.map(({ id, email }) => [id, email]))
      return [
        [
          'Team name',
          'Owner name',
          'Owner email',
          'Last active',
          'Folders',
          'Members',
          'Access',
          'Workspace',
        ],
        ...filterTeams(org.teams, { includeHidden: true, ...query }).map((team) => [
          team.name,
          team.ownerName ?? '',
          emails.get(team.ownerId) ?? '',
          formatIsoTime(team.lastEditedAt),
          String(team.projectCount),
          String(team.memberCount),
          team.visibility === 'hidden' ? 'Hidden' : TEAM_ACCESS[team.orgAccess],
          workspace(team.workspaceId),
        ]),
      ]
    },
    // Takes only the time range from the query. Other filters and `order` have no effect here, so
    // the rows stay newest first.
    activity({ startTime, endTime }: ActivityQuery) {
      const team = nameIn(org.teams)
      return [
        [
          'Date (UTC)',
          'Team member',
          'Email',
          'Event type',
          'Event',
          'Entity type',
          'Entity',
          'Product',
          'Team',
          'IP address',
        ],
        ...filterAndOrderActivity(org.activity, { startTime, endTime }).map((event) => [
          formatUtc(event.timestamp),
          event.actor?.name ?? '',
          event.actor?.email ?? '',
          event.action.type,
          describeEvent(event.action.type),
          event.entity.type,
          event.entity.name,
          productNameOf(event),
          team(event.context.team_id),
          event.context.ip_address,
        ]),
      ]
    },
  }

  return {
    teams(_org: string, query?: TeamQuery): OrgTeam[] {
      const { orgAdmin, workspaces } = requireAdminScope(orgContext)
      // Visible teams pass for everyone who gets here, others only for organisation admins or
      // within the caller's workspaces. A hidden team that passes still needs `includeHidden` in
      // `filterTeams`.
      const isNear = ({ visibility, workspaceId }: OrgTeam) =>
        orgAdmin || visibility === 'visible' || workspaces.has(workspaceId ?? '')
      return filterTeams(org.teams.filter(isNear), query)
    },

    activity(_org: string, query: ActivityQuery = {}): ActivityPage {
      const found = filterAndOrderActivity(org.activity, query)
      // The cursor is an offset into the filtered list, so it fits only the same filters and
      // order. Text that isn't a number, or a negative one, starts at 0.
      const start = Math.max(0, Number(query.cursor ?? 0) || 0)
      const end = start + Math.max(1, query.limit || PAGE)
      // With 250 entries and the default size, the cursors are "100", "200" and then null, because
      // 300 isn't below 250.
      const more = end < found.length
      return {
        activity_logs: found.slice(start, end),
        cursor: more ? String(end) : null,
        next_page: more,
      }
    },

    exportCsv(_org: string, kind: ExportKind, query: PeopleQuery & TeamQuery & ActivityQuery = {}): string {
      if (!isAdmin(orgContext)) refuse('forbidden', 'Only admins can change this')
      // An own-property check also turns down inherited names such as `toString`. Both checks
      // precede the call below because the people and team lists write their log entry as soon as
      // they run.
      if (!Object.hasOwn(lists, kind)) refuse('invalid', `can't export ${kind}`)
      return joinCsvRows(lists[kind](query))
    },
  }
}
