/** Generates the test organisation's domains, access rules and developer log. */
import { DOMAIN_TXT_PREFIX } from '../../../shared/cloud/governance.ts'
import type { DeveloperLogEntry } from '../../../shared/cloud/orgs/identity-records.ts'
import { DAY, type GovernanceState, type IdentityState } from '../../../shared/cloud/orgs/org-context.ts'
import type { OrgPerson, PersonIdp } from '../../../shared/cloud/orgs/records.ts'
import { toPersonRef } from './people.ts'

/**
 * In milliseconds, like the `now` values that it is subtracted from.
 */
const HOUR = 3_600_000
const MINUTE = 60_000
/**
 * Wraps around at the end of the list: index 5 in a list of four gives the item at 1. The list
 * must not be empty, since the remainder would be NaN and the cast would hide the undefined
 * result.
 */
const itemAt = <T>(list: readonly T[], index: number): T => list[index % list.length] as T

/**
 * Guests and people who haven't accepted yet get no provider data. Of the others, those at index
 * 6, 13, 20 and so on look as if created at login, and the rest as if synchronised by SCIM.
 * Everything depends on the index, so the same list gives the same data.
 */
function createTestIdentity(person: OrgPerson, index: number, managerName: string): PersonIdp | null {
  if (person.role === 'guest' || person.pending) return null
  // These records have no employee number or department, so pages also meet sparse profiles. Index
  // 6 is an Engineer, index 13 a Senior Designer.
  if (index % 7 === 6)
    return { provisionedBy: 'jit', scimActive: null, title: index % 2 ? 'Senior Designer' : 'Engineer' }
  // Index 7, for example, gives employee number 1007, cost center CC-120 (7 % 5 = 2), division
  // Product and title Researcher.
  return {
    provisionedBy: 'scim',
    scimActive: true,
    externalId: `00u${(1000 + index).toString(36)}`,
    title: itemAt(['Product Designer', 'Senior Engineer', 'Design Manager', 'Researcher'], index),
    employeeNumber: String(1000 + index),
    costCenter: `CC-${100 + (index % 5) * 10}`,
    organization: 'Studio',
    division: index % 3 === 0 ? 'Brand' : 'Product',
    department: itemAt(['Design', 'Engineering', 'Research', 'Marketing'], index),
    managerValue: 'u1',
    managerDisplayName: managerName,
  }
}

/**
 * Keys run from f001 to f024. The identity state, the governance state and the log entries all use
 * this list, so a file named in the log also exists in the other two.
 */
const files = Array.from({ length: 24 }, (_, index) => ({
  key: `f${String(index + 1).padStart(3, '0')}`,
  name: `File ${index + 1}`,
}))

/**
 * Changes the given people in place by setting `idp` on each, and returns the rest of the identity
 * state. The first person's name is used as everyone's manager.
 */
export function seedIdentity(people: OrgPerson[], now: number): IdentityState {
  for (const [index, person] of people.entries())
    person.idp = createTestIdentity(person, index, people[0]?.name ?? '')
  // The same string goes into the domain and into its DNS records below, so the verified domain
  // agrees with what a lookup finds.
  const txtRecord = `${DOMAIN_TXT_PREFIX}5f0c9a41d27be8836a1f4c0e92b7d658`
  const libraries = [1, 2, 3, 4].map((n) => ({ key: `lib${n}`, name: `Library ${n}` }))
  // Accounts with an address at the organisation's domain that aren't in `people`. Domain capture
  // can turn them into members.
  const outside = (id: string, name: string, email: string) => ({
    id,
    name,
    email,
    picture: null,
    role: 'guest' as const,
  })
  return {
    idp: null,
    scimToken: null,
    domains: [
      {
        domain: 'studio.test',
        verified: true,
        txtRecord,
        verifiedAt: now - 120 * DAY,
        createdAt: now - 121 * DAY,
      },
    ],
    dns: { 'studio.test': [txtRecord, 'v=spf1 include:mail.studio.test -all'] },
    taken: ['other-org.test'],
    region: 'default',
    regionAvailable: true,
    objects: [
      ...files.map((file) => ({ ...file, kind: 'file' as const, region: 'default' as const })),
      ...libraries.map((library) => ({ ...library, kind: 'library' as const, region: 'default' as const })),
    ],
    outside: [
      outside('x1', 'Robin Hale', 'robin.hale@studio.test'),
      outside('x2', 'Sena Uysal', 'sena.uysal@studio.test'),
    ],
  }
}

/**
 * Six paths against four token types and four cities, so the combinations vary from one entry to
 * the next.
 */
const LOGGED_CALLS = [
  '/v1/files/:key',
  '/v1/files/:key/nodes',
  '/v1/images/:key',
  '/v1/files/:key/variables/local',
  '/v1/teams/:team_id/projects',
  '/v1/activity_logs',
]
const CITIES = [
  ['Istanbul', '34', 'TR'],
  ['Berlin', 'BE', 'DE'],
  ['Ashburn', 'VA', 'US'],
  ['London', 'ENG', 'GB'],
] as const

/**
 * Derives one entry entirely from its index and `now`. Tests rely on the resulting counts, so
 * changing a modulus or the spacing changes what their filters find.
 */
function createLogEntry(index: number, person: OrgPerson, orgId: string, now: number): DeveloperLogEntry {
  // True for entries 4, 9, 14 and so on. These name a tool instead of a REST path, and their token
  // is always a personal one.
  const mcp = index % 5 === 4
  const type = mcp
    ? 'personal_access_token'
    : itemAt(['plan_access_token', 'personal_access_token', 'oauth_token', 'session'], index)
  // A plan token belongs to no person, so the three user fields are null for it.
  const own = type !== 'plan_access_token'
  const file = itemAt(files, index)
  const [city, country_region, country] = itemAt(CITIES, index)
  const tools = ['get_design_context', 'get_screenshot', 'get_variable_defs']
  // Entries lie about nine hours apart, going back in time. Entry 3 is 27 hours and 3 minutes old,
  // so only entries 0 to 2 fall within the last 24 hours.
  return {
    uuid: `dl-${String(index + 1).padStart(4, '0')}`,
    timestamp: new Date(now - index * 9 * HOUR - (index % 7) * MINUTE).toISOString(),
    action: {
      event_name: mcp ? itemAt(tools, index) : itemAt(LOGGED_CALLS, index),
      event_source: mcp ? 'mcp_server' : 'rest_api',
    },
    actor: {
      user_id: own ? person.id : null,
      user_name: own ? person.name : null,
      user_email: own ? person.email : null,
      token_name:
        type === 'session'
          ? null
          : itemAt(['CI deploys', 'Design tokens sync', 'Vuzir to tracker', 'Local MCP'], index),
      token_type: type,
    },
    resource: { id_or_key: file.key, name: file.name, type: 'file', org_id: orgId },
    context: {
      ip_address: index % 3 === 0 ? '2001:db8:4::1a' : `198.51.100.${10 + (index % 40)}`,
      city,
      country_region,
      country,
    },
  }
}

/**
 * Only reads `people`, unlike `seedIdentity`. The network and encryption controls start switched
 * off, with a single yearly policy in place.
 */
export function seedGovernance(
  people: readonly OrgPerson[],
  orgId: string,
  now: number,
  isPlusEnabled = false,
): GovernanceState {
  // Only people who can have made calls appear in the log. At least one is needed, because entries
  // with a personal token read fields of the person.
  const acting = people.filter(({ pending, role }) => !pending && role !== 'guest')
  // Can be undefined, in which case the policy has no creator.
  const admin = people.find(({ role }) => role === 'admin')
  // Log entries step through `acting` by seven, so with 40 people the first ones belong to
  // positions 0, 7 and 14 rather than to neighbours.
  return {
    governancePlus: isPlusEnabled,
    callerIp: '203.0.113.24',
    allowlist: { enabled: false, ranges: [] },
    networkRanges: [],
    policies: [
      {
        id: 'pol1',
        title: 'Acceptable use',
        text: "Use the organization's files for its work only. Don't share customer data outside the organization.",
        audience: 'everyone',
        cadence: 'yearly',
        disabledAt: null,
        acknowledgedCount: 31,
        enabledAt: now - 40 * DAY,
        createdAt: now - 40 * DAY,
        createdBy: admin ? toPersonRef(admin) : null,
      },
    ],
    agreed: {},
    ekm: { enabled: false, state: null, checkedAt: null },
    files: files.map((file) => ({ ...file, encrypted: false })),
    developerLogs: Array.from({ length: 80 }, (_, index) =>
      createLogEntry(index, itemAt(acting, index * 7), orgId, now),
    ),
    extraIdps: [],
    domainIdp: {},
    scimTokens: {},
  }
}
