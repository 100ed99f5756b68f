/*
 * Describes the HTTP interface for administering an organisation and for what its members do
 * there, as two tables keyed by method and path. The small schemas at the top are building blocks:
 * an entry combines them into the query or body it accepts and names the shape of its answer.
 * Apart from building these objects when the module loads, nothing runs here. `satisfies` checks
 * the entries against `Route` but keeps the literal keys and exact schema types, which an
 * annotation as `Record<string, Route>` would lose. A changed building block changes the routes
 * that use it, in both tables.
 */
import { Type } from 'typebox'
import { Key } from './file-routes.ts'
import type {
  DeveloperLogPage,
  EkmState,
  GeneratedScimToken,
  GovernanceOverview,
  IdentityOverview,
  IdpConfig,
  IpAllowlist,
  NetworkRange,
  OrgDomain,
  OrgPolicy,
  RegionStatus,
} from './orgs/identity-records.ts'
import type { PluginApproval, PluginRequest, PrivatePlugin } from './orgs/library-plugin-records.ts'
import type {
  ActivityPage,
  AdminDashboard,
  GuestRequest,
  OrgBillingGroup,
  OrgGroup,
  OrgInfo,
  OrgPerson,
  OrgSettings,
  OrgTeam,
  OrgWorkspace,
  PersonRef,
  PlanTokenInfo,
  SeatRequest,
  UnassignedDrafts,
} from './orgs/records.ts'
import { Nothing, OneOf, OrNull, Text } from './records.ts'
import type { Route } from './route.ts'

/**
 * A single id that must not be empty: 1 to 64 characters. The filters in the query string use
 * `Text(64)` instead, where an empty text fits as well. Entries of `Ids` may be longer, up to 254
 * characters, and the list itself may be empty, because it only has an upper limit.
 */
const Id = Text(64, 1)
/** A list of ids. Its limit is high enough for an admin to select all members of a large organisation at once. */
const Ids = Type.Array(Text(254), { maxItems: 50_000 })
/**
 * Shared by workspaces, billing groups and user groups, with 1 to 100 characters. In the PATCH
 * bodies it stands inside `Type.Partial`, so the name may be left out there, but if it is sent it
 * must not be empty.
 */
const Name = Text(100, 1)
/**
 * A real JSON boolean, used in bodies only. Query strings carry text, so `includeHidden` and
 * `includeDeleted` in the filters are `Text(5)` instead, just long enough for "false".
 */
const Flag = Type.Boolean()
/**
 * A point in time as a bare number. The unit and the range are not part of the schema: 0, negative
 * numbers and fractions fit as well. In query strings, times are texts of up to 20 characters
 * instead, see `startTime` and `endTime`.
 */
const Time = Type.Number()
/** Describes a response by its TypeScript type. At run time, only the presence of the named fields is checked. */
const ResponseWithFields = <T>(...fields: (keyof T & string)[]) =>
  Type.Unsafe<T>(Type.Object(Object.fromEntries(fields.map((field) => [field, Type.Any()]))))
/**
 * Gives the answer the type `T` for the compiler only. `Type.Any()` accepts every value, so at run
 * time even an empty object passes as a `RegionStatus`. If an answer should at least be checked
 * for its top-level fields, use `ResponseWithFields`, which takes their names as arguments because
 * `T` no longer exists at run time.
 */
const UncheckedResponse = <T>() => Type.Unsafe<T>(Type.Any())

/**
 * Used to invite and change people, to filter lists and for the default seat. Two other places
 * write out their own shorter list without 'view': the body of a member's seat request and
 * `seatApproval` in the settings. A new seat added here does not appear in them by itself.
 */
const Seat = OneOf('full', 'dev', 'collab', 'view')
/**
 * Required when people are invited, but optional when they are changed, so that a PATCH can alter
 * the seat or the billing group of many people without touching their roles.
 */
const OrgRole = OneOf('admin', 'member', 'guest')
/**
 * Changes to a list, as opposed to `adminIds` and `defaultTeamIds`, which carry plain lists of
 * ids. Both parts are optional: `{ add: ['a'] }` fits, and so does `{}`. The schema does not
 * compare the two lists, so the same id may stand in both.
 */
const Change = Type.Optional(
  Type.Partial(Type.Object({ add: Type.Array(Text(254)), remove: Type.Array(Text(254)) })),
)
/**
 * Shared by the settings of the organisation and the sharing rules of a workspace, so both accept
 * the same values. A value added here becomes valid in both bodies at once.
 */
const Exporting = OneOf('all', 'guests_blocked', 'viewers_blocked')
/**
 * Sharing rules of one workspace, with the same four field names as in `Settings`. The PATCH route
 * wraps them in `OrNull`, so a body can express three things: no `sharing` at all, `sharing:
 * null`, or an object with some of the fields. Inside the object, `linkExpiryMaxHours: null`
 * likewise differs from leaving the field out. Code that reads the body must keep absent and null
 * apart.
 */
const Sharing = Type.Partial(
  Type.Object({
    publicLinks: Flag,
    passwordRequired: Flag,
    linkExpiryMaxHours: OrNull(Type.Number()),
    fileExporting: Exporting,
  }),
)
/**
 * Chosen separately for each seat in `seatApproval`. That object is partial too, so `{
 * seatApproval: { dev: 'admin' } }` is a valid change that doesn't mention the other seats.
 */
const SeatRule = OneOf('automatic', 'admin')
/**
 * Body of the PATCH route for settings. Every field is optional, so a request may carry a single
 * setting, and `{}` fits too. The four numeric limits also accept null, which is a different
 * statement from leaving them out: `{ guestExpiryDays: null }` mentions the limit, `{}` does not.
 * The numbers have no range here, so 0 and fractions pass the schema.
 */
const Settings = Type.Partial(
  Type.Object({
    authMethod: OneOf('any', 'google', 'saml'),
    idleSessionTimeoutHours: OrNull(Type.Number()),
    domainCapture: Flag,
    externalContent: OneOf('allowed', 'restricted'),
    defaultSeat: Seat,
    seatApproval: Type.Partial(Type.Object({ full: SeatRule, dev: SeatRule, collab: SeatRule })),
    teamCreation: OneOf('members', 'admins'),
    guestMembership: OneOf('allowed', 'approval', 'blocked'),
    cursorChat: Flag,
    audio: Flag,
    passwordMode: OneOf('free', 'generated'),
    openSessions: OneOf('on', 'off'),
    twoFactorForGuests: Flag,
    guestExpiryDays: OrNull(Type.Number()),
    fileExporting: Exporting,
    discovery: Flag,
    pluginApproval: OneOf('all', 'approved'),
    pluginRequests: Flag,
    widgetApproval: OneOf('all', 'approved'),
    widgetRequests: Flag,
    aiEnabled: Flag,
    aiCreditLimit: OrNull(Type.Number()),
    publicLinks: Flag,
    passwordRequired: Flag,
    linkExpiryMaxHours: OrNull(Type.Number()),
  }),
)
/**
 * Body for creating and for replacing the configuration of an identity provider. The provider can
 * be described by the URL of its metadata, by the XML itself, or by entity id, sign-on URL and
 * certificate. As all fields are optional, the schema demands none of these combinations, and `{}`
 * fits. `metadataXml` has by far the largest limit, a million characters, because a whole document
 * is sent in it. Unlike `Name`, the name here may be empty.
 */
const Idp = Type.Partial(
  Type.Object({
    provider: OneOf('okta', 'entra', 'google', 'onelogin', 'other'),
    name: Text(100),
    signing: OneOf('assertion', 'assertion_or_response'),
    metadataUrl: Text(2048),
    metadataXml: Text(1_000_000),
    idpEntityId: Text(1024),
    ssoUrl: Text(2048),
    certificate: Text(100_000),
  }),
)

/**
 * Filters in the query string, where all values are text. Several values are separated by commas, and
 * `format=csv` returns a spreadsheet file.
 */
const Filters = Type.Partial(
  Type.Object({
    text: Text(200),
    role: OrgRole,
    seat: Seat,
    workspaceId: Text(64),
    billingGroupId: Text(64),
    activeBefore: Text(20),
    includeHidden: Text(5),
    includeDeleted: Text(5),
    events: Text(4000),
    email: Text(254),
    teamId: Text(64),
    startTime: Text(20),
    endTime: Text(20),
    order: OneOf('asc', 'desc'),
    cursor: Text(40),
    limit: Text(5),
    state: OneOf('pending', 'all'),
    format: OneOf('csv'),
  }),
)
/**
 * Kept apart from `Filters` because the developer logs use other parameter names, in snake_case.
 * These names are part of the URL, so renaming one breaks existing callers. The cursor may be much
 * longer here, 512 characters instead of 40. `limit` is text as well: five characters allow at
 * most "99999".
 */
const LogFilters = Type.Partial(
  Type.Object({
    token_name: Text(512),
    user_email: Text(512),
    ip_address: Text(512),
    token_type: Text(512),
    event_source: Text(512),
    date_range: Text(512),
    cursor: Text(512),
    limit: Text(5),
  }),
)
/**
 * One body for both outcomes of a request: true accepts, false declines. The field is required, so
 * `{}` does not fit and cannot pass for a refusal. Plugin requests have a body of their own,
 * because they also take a reason and workspaces.
 */
const Approve = Type.Object({ approve: Flag })
/**
 * Spread into the entries of both tables, except the two for team icons, which set only `who`. It
 * is the same for admin and member routes, so it does not tell whether a route needs an admin. `as
 * const` keeps the literal types 'account' and true; without it they would widen to string and
 * boolean.
 */
const account = { who: 'account', beforeGates: true } as const
/**
 * The plugin routes below serve both kinds, although their paths only say "plugins". An approval
 * must name its kind in the body, whereas the queries may leave it out.
 */
export const Extension = OneOf('plugin', 'widget')
/**
 * A query such as `?kind=widget`. A request without `kind` fits too, and the schema fills in no
 * default, so the reader of the query has to handle undefined. Withdrawing an approval uses its
 * own query, which adds a workspace.
 */
export const OfKind = Type.Partial(Type.Object({ kind: Extension }))

/** Routes for managing an organisation. All paths with `admin/` are for admins only. */
export const adminRoutes = {
  'GET /orgs/:org/admin/dashboard': { ...account, answer: UncheckedResponse<AdminDashboard>() },
  'GET /orgs/:org/admin/people': {
    ...account,
    query: Filters,
    answer: UncheckedResponse<{ items: OrgPerson[] }>(),
  },
  'POST /orgs/:org/admin/people': {
    ...account,
    body: Type.Object({
      // accepts texts that are too long for an email address. They are rejected later, with an error message that names
      // the invalid address
      emails: Type.Array(Text(1000), { minItems: 1, maxItems: 5000 }),
      role: OrgRole,
      seat: Type.Optional(Seat),
      workspaceId: Type.Optional(OrNull(Id)),
      billingGroupId: Type.Optional(OrNull(Id)),
    }),
    answer: ResponseWithFields<{ people: OrgPerson[] }>('people'),
  },
  'PATCH /orgs/:org/admin/people': {
    ...account,
    body: Type.Object({
      userIds: Ids,
      role: Type.Optional(OrgRole),
      seat: Type.Optional(Seat),
      workspaceId: Type.Optional(OrNull(Id)),
      billingGroupId: Type.Optional(OrNull(Id)),
    }),
    answer: ResponseWithFields<{ people: OrgPerson[] }>('people'),
  },
  'POST /orgs/:org/admin/people/remove': {
    ...account,
    body: Type.Object({ userIds: Ids }),
    answer: Nothing,
  },
  'GET /orgs/:org/admin/seat-requests': {
    ...account,
    query: Filters,
    answer: ResponseWithFields<{ requests: SeatRequest[] }>('requests'),
  },
  'POST /orgs/:org/admin/seat-requests/:id': {
    ...account,
    body: Approve,
    answer: ResponseWithFields<{ request: SeatRequest }>('request'),
  },
  'GET /orgs/:org/admin/guest-requests': {
    ...account,
    query: Filters,
    answer: ResponseWithFields<{ requests: GuestRequest[] }>('requests'),
  },
  'POST /orgs/:org/admin/guest-requests/:id': {
    ...account,
    body: Approve,
    answer: ResponseWithFields<{ request: GuestRequest }>('request'),
  },
  'GET /orgs/:org/admin/teams': {
    ...account,
    query: Filters,
    answer: UncheckedResponse<{ teams: OrgTeam[] }>(),
  },
  'GET /orgs/:org/admin/activity': { ...account, query: Filters, answer: UncheckedResponse<ActivityPage>() },

  'GET /orgs/:org/admin/workspaces': {
    ...account,
    answer: ResponseWithFields<{ workspaces: OrgWorkspace[] }>('workspaces'),
  },
  'POST /orgs/:org/admin/workspaces': {
    ...account,
    body: Type.Object({ name: Name, adminIds: Ids, hidden: Type.Optional(Flag) }),
    answer: ResponseWithFields<{ workspace: OrgWorkspace }>('workspace'),
  },
  'PATCH /orgs/:org/admin/workspaces/:id': {
    ...account,
    body: Type.Partial(
      Type.Object({
        name: Name,
        hidden: Flag,
        adminIds: Ids,
        defaultTeamIds: Ids,
        sharing: OrNull(Sharing),
        members: Change,
        teams: Change,
      }),
    ),
    answer: ResponseWithFields<{ workspace: OrgWorkspace }>('workspace'),
  },
  'DELETE /orgs/:org/admin/workspaces/:id': { ...account, answer: Nothing },
  'GET /orgs/:org/admin/billing-groups': {
    ...account,
    answer: ResponseWithFields<{ billingGroups: OrgBillingGroup[] }>('billingGroups'),
  },
  'POST /orgs/:org/admin/billing-groups': {
    ...account,
    body: Type.Object({ name: Name, adminIds: Type.Optional(Ids) }),
    answer: ResponseWithFields<{ billingGroup: OrgBillingGroup }>('billingGroup'),
  },
  'PATCH /orgs/:org/admin/billing-groups/:id': {
    ...account,
    body: Type.Partial(Type.Object({ name: Name, adminIds: Ids })),
    answer: ResponseWithFields<{ billingGroup: OrgBillingGroup }>('billingGroup'),
  },
  'DELETE /orgs/:org/admin/billing-groups/:id': { ...account, answer: Nothing },

  'GET /orgs/:org/admin/settings': {
    ...account,
    answer: ResponseWithFields<{ settings: OrgSettings }>('settings'),
  },
  'PATCH /orgs/:org/admin/settings': {
    ...account,
    body: Settings,
    answer: ResponseWithFields<{ settings: OrgSettings }>('settings'),
  },
  'GET /orgs/:org/admin/unassigned': {
    ...account,
    answer: ResponseWithFields<{ unassigned: UnassignedDrafts[] }>('unassigned'),
  },
  'POST /orgs/:org/admin/unassigned/move': {
    ...account,
    body: Type.Object({
      ownerId: Type.Optional(Text(254)),
      fileKeys: Type.Optional(Ids),
      to: Type.Partial(Type.Object({ teamId: OrNull(Id), projectId: OrNull(Id), userId: Id })),
    }),
    answer: Nothing,
  },
  'POST /orgs/:org/admin/unassigned/delete': {
    ...account,
    body: Type.Object({ fileKeys: Ids }),
    answer: Nothing,
  },
  'GET /orgs/:org/admin/plan-tokens': {
    ...account,
    answer: ResponseWithFields<{ tokens: PlanTokenInfo[] }>('tokens'),
  },
  'POST /orgs/:org/admin/plan-tokens': {
    ...account,
    body: Type.Object({
      description: Text(1000),
      expiresInDays: Type.Number(),
      scopes: Type.Array(Text(100), { maxItems: 20 }),
    }),
    answer: ResponseWithFields<{ token: string; info: PlanTokenInfo }>('token', 'info'),
  },
  'DELETE /orgs/:org/admin/plan-tokens/:id': { ...account, answer: Nothing },

  'GET /orgs/:org/admin/identity': { ...account, answer: UncheckedResponse<IdentityOverview>() },
  'PUT /orgs/:org/admin/identity/saml': {
    ...account,
    body: Idp,
    answer: ResponseWithFields<{ idp: IdpConfig }>('idp'),
  },
  'DELETE /orgs/:org/admin/identity/saml': { ...account, answer: Nothing },
  'POST /orgs/:org/admin/identity/saml/refresh': {
    ...account,
    answer: ResponseWithFields<{ idp: IdpConfig }>('idp'),
  },
  'POST /orgs/:org/admin/identity/scim-token': {
    ...account,
    answer: ResponseWithFields<GeneratedScimToken>('token', 'info'),
  },
  'DELETE /orgs/:org/admin/identity/scim-token': { ...account, answer: Nothing },
  'GET /orgs/:org/admin/identity/idps': {
    ...account,
    answer: ResponseWithFields<{ idps: IdpConfig[] }>('idps'),
  },
  'POST /orgs/:org/admin/identity/idps': {
    ...account,
    body: Idp,
    answer: ResponseWithFields<{ idp: IdpConfig }>('idp'),
  },
  'PUT /orgs/:org/admin/identity/idps/:tenant': {
    ...account,
    body: Idp,
    answer: ResponseWithFields<{ idp: IdpConfig }>('idp'),
  },
  'DELETE /orgs/:org/admin/identity/idps/:tenant': { ...account, answer: Nothing },
  'POST /orgs/:org/admin/identity/idps/:tenant/refresh': {
    ...account,
    answer: ResponseWithFields<{ idp: IdpConfig }>('idp'),
  },
  'POST /orgs/:org/admin/identity/idps/:tenant/scim-token': {
    ...account,
    answer: ResponseWithFields<GeneratedScimToken>('token', 'info'),
  },
  'DELETE /orgs/:org/admin/identity/idps/:tenant/scim-token': { ...account, answer: Nothing },
  'POST /orgs/:org/admin/domains': {
    ...account,
    body: Type.Object({ domain: Text(300) }),
    answer: ResponseWithFields<{ domain: OrgDomain }>('domain'),
  },
  'DELETE /orgs/:org/admin/domains/:name': { ...account, answer: Nothing },
  'POST /orgs/:org/admin/domains/:name/verify': {
    ...account,
    answer: ResponseWithFields<{ domain: OrgDomain }>('domain'),
  },
  'GET /orgs/:org/admin/domains/:name/accounts': {
    ...account,
    answer: ResponseWithFields<{ people: PersonRef[] }>('people'),
  },
  'PUT /orgs/:org/admin/domains/:name/idp': {
    ...account,
    body: Type.Object({ tenantId: OrNull(Id) }),
    answer: ResponseWithFields<{ domain: OrgDomain; tenantId: string | null }>('domain', 'tenantId'),
  },
  'GET /orgs/:org/admin/data-region': { ...account, answer: UncheckedResponse<RegionStatus>() },
  'PUT /orgs/:org/admin/data-region': {
    ...account,
    body: Type.Object({ region: OneOf('default', 'eu') }),
    answer: UncheckedResponse<RegionStatus>(),
  },
  'POST /orgs/:org/admin/data-region/move': { ...account, answer: UncheckedResponse<RegionStatus>() },

  'GET /orgs/:org/admin/governance': { ...account, answer: UncheckedResponse<GovernanceOverview>() },
  'PUT /orgs/:org/admin/governance': {
    ...account,
    body: Type.Object({ governancePlus: Flag }),
    answer: UncheckedResponse<GovernanceOverview>(),
  },
  'PUT /orgs/:org/admin/ip-allowlist': {
    ...account,
    body: Type.Object({ enabled: Flag, ranges: Type.Array(Text(100), { maxItems: 1000 }) }),
    answer: UncheckedResponse<IpAllowlist>(),
  },
  'POST /orgs/:org/admin/network-ranges': {
    ...account,
    body: Type.Object({ cidr: Text(100) }),
    answer: ResponseWithFields<{ range: NetworkRange }>('range'),
  },
  'PATCH /orgs/:org/admin/network-ranges/:id': {
    ...account,
    body: Type.Object({ state: OneOf('testing', 'enforced', 'disabled') }),
    answer: ResponseWithFields<{ range: NetworkRange }>('range'),
  },
  'DELETE /orgs/:org/admin/network-ranges/:id': { ...account, answer: Nothing },
  'GET /orgs/:org/admin/policies': {
    ...account,
    answer: ResponseWithFields<{ policies: OrgPolicy[] }>('policies'),
  },
  'POST /orgs/:org/admin/policies': {
    ...account,
    body: Type.Object({
      title: Text(1000),
      text: Text(100_000),
      audience: OneOf('everyone', 'members', 'guests'),
      cadence: OneOf('once', 'yearly'),
    }),
    answer: ResponseWithFields<{ policy: OrgPolicy }>('policy'),
  },
  'PATCH /orgs/:org/admin/policies/:id': {
    ...account,
    body: Type.Object({ enabled: Flag }),
    answer: ResponseWithFields<{ policy: OrgPolicy }>('policy'),
  },
  'PUT /orgs/:org/admin/guests/expiration': {
    ...account,
    body: Type.Object({ userIds: Ids, expiresAt: OrNull(Time) }),
    answer: Nothing,
  },
  'GET /orgs/:org/admin/key-management': { ...account, answer: UncheckedResponse<EkmState>() },
  'PUT /orgs/:org/admin/key-management': {
    ...account,
    body: Type.Object({ source: OneOf('managed') }),
    answer: UncheckedResponse<EkmState>(),
  },
  'POST /orgs/:org/admin/key-management/encrypt-next': { ...account, answer: UncheckedResponse<EkmState>() },
  'GET /orgs/:org/admin/developer-logs': {
    ...account,
    query: LogFilters,
    answer: ResponseWithFields<{ meta: DeveloperLogPage }>('meta'),
  },

  /**
   * Lists approved, requested and private plugins. Admins of a workspace may call this and the next three
   * routes for their own workspace.
   */
  'GET /orgs/:org/admin/plugins': {
    ...account,
    query: OfKind,
    answer: ResponseWithFields<{
      /**
       * These three names are repeated as arguments after the type, and only the arguments are
       * checked at run time. The compiler rejects an argument that is not a field of this type,
       * but it does not notice a field that is missing from the arguments. A new field therefore
       * has to be added in both places.
       */
      approved: PluginApproval[]
      /**
       * The route that decides on a request returns the same record, but a single one, under
       * `request`.
       */
      requests: PluginRequest[]
      /**
       * An empty list passes the check, a missing field does not. An organisation without private
       * plugins therefore still needs `private: []` in its answer.
       */
      private: PrivatePlugin[]
    }>('approved', 'requests', 'private'),
  },
  'POST /orgs/:org/admin/plugins/approvals': {
    ...account,
    body: Type.Object({
      pluginId: Text(200, 1),
      kind: Extension,
      name: Text(200, 1),
      scope: Type.Union([
        Type.Object({ type: OneOf('org') }),
        Type.Object({ type: OneOf('workspace'), ids: Ids }),
      ]),
    }),
    answer: Nothing,
  },
  'DELETE /orgs/:org/admin/plugins/approvals/:id': {
    ...account,
    query: Type.Partial(Type.Object({ kind: Extension, workspace: Id })),
    answer: Nothing,
  },
  'POST /orgs/:org/admin/plugins/requests/:id': {
    ...account,
    body: Type.Object({
      approve: Flag,
      reason: Type.Optional(Text(1000)),
      workspaceIds: Type.Optional(Ids),
    }),
    answer: ResponseWithFields<{ request: PluginRequest }>('request'),
  },
} satisfies Record<string, Route>

/** Routes that all members of an organisation may use, and that don't concern its files. */
export const memberRoutes = {
  /** Logs requests that external programs made to the organisation's files through the MCP server. */
  'POST /orgs/:org/developer-logs/mcp': {
    ...account,
    body: Type.Object({
      calls: Type.Array(Type.Object({ tool: Text(200, 1), fileKey: Key, at: Time }), { maxItems: 100 }),
    }),
    answer: Nothing,
  },
  /** Stores a prompt that a user sent to an AI feature in one of the organisation's files. */
  'POST /orgs/:org/discovery/ai-prompt': {
    ...account,
    body: Type.Object({ fileKey: Key, text: Text(20_000, 1), feature: Text(100, 1), at: Time }),
    answer: Nothing,
  },
  'POST /orgs/:org/seat-requests': {
    ...account,
    body: Type.Object({ seat: OneOf('full', 'dev', 'collab'), note: Type.Optional(Text(1000)) }),
    answer: ResponseWithFields<{ request: SeatRequest }>('request'),
  },
  'GET /orgs/:org/policies/pending': {
    ...account,
    answer: ResponseWithFields<{ policies: OrgPolicy[] }>('policies'),
  },
  'POST /orgs/:org/policies/:policy/acknowledge': { ...account, answer: Nothing },
  'GET /orgs/:org/groups': { ...account, answer: ResponseWithFields<{ groups: OrgGroup[] }>('groups') },
  /**
   * Creates a user group. All members may do this, but only admins and the group's creator may change or
   * delete it.
   */
  'POST /orgs/:org/groups': {
    ...account,
    body: Type.Object({
      name: Name,
      description: Type.Optional(Text(1000)),
      userIds: Type.Optional(Ids),
    }),
    answer: ResponseWithFields<{ group: OrgGroup }>('group'),
  },
  'PATCH /groups/:group': {
    ...account,
    body: Type.Partial(Type.Object({ name: Name, description: Text(1000) })),
    answer: ResponseWithFields<{ group: OrgGroup }>('group'),
  },
  'DELETE /groups/:group': { ...account, answer: Nothing },
  'POST /groups/:group/members': {
    ...account,
    body: Type.Partial(Type.Object({ add: Ids, remove: Ids })),
    answer: ResponseWithFields<{ group: OrgGroup }>('group'),
  },
  /** Sets the icon of an organisation or, below, of a team. Requires an admin of the organisation or team. */
  'PUT /orgs/:org/icon': {
    ...account,
    body: { bytes: 1_048_576 },
    answer: ResponseWithFields<{ org: OrgInfo }>('org'),
  },
  'DELETE /orgs/:org/icon': { ...account, answer: ResponseWithFields<{ org: OrgInfo }>('org') },
  'PUT /teams/:team/icon': {
    who: 'account',
    body: { bytes: 1_048_576 },
    answer: ResponseWithFields<{ team: OrgTeam }>('team'),
  },
  'DELETE /teams/:team/icon': { who: 'account', answer: ResponseWithFields<{ team: OrgTeam }>('team') },
  /** Returns an icon to people in its organisation. */
  'GET /icons/:id/:sha1': { ...account, answer: 'bytes' },
} satisfies Record<string, Route>
