import { isIpInCidr } from '../../src/shared/cloud/ip-addresses.ts'
import type { OrgPolicy } from '../../src/shared/cloud/orgs/identity-records.ts'
import type { OrgState } from '../../src/shared/cloud/orgs/org-context.ts'
import type { OrgInfo } from '../../src/shared/cloud/orgs/records.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { Refusal } from '../refusal.ts'
import type { Service } from '../service.ts'

/** The conditions that people must meet before they can access an organisation's content */
interface AccessConditions {
  policies: Pick<OrgPolicy, 'id' | 'title' | 'text' | 'audience' | 'cadence'>[]
  /** The IP ranges from which members may access the content; null for everywhere */
  allowed: string[] | null
  guestTwoFactor: boolean
}

const YEAR_MS = 365 * 86_400_000

/**
 * Returns the conditions for access to the organisation's content, or null if there are none. With null, files can be
 * opened without further queries.
 */
export function accessConditionsOf({ governance, settings }: OrgState): AccessConditions | null {
  if (!governance.governancePlus) return null
  const policies = governance.policies
    .filter(({ enabledAt, disabledAt }) => enabledAt !== null && disabledAt === null)
    .map(({ id, title, text, audience, cadence }) => ({ id, title, text, audience, cadence }))
  const { enabled, ranges } = governance.allowlist
  const allowed = enabled ? ranges.map(({ cidr }) => cidr) : null
  const guestTwoFactor = settings.twoFactorForGuests
  return policies.length > 0 || allowed || guestTwoFactor ? { policies, allowed, guestTwoFactor } : null
}

interface PersonConditions {
  gates: string | null
  role: 'admin' | 'member' | 'guest' | null
  expires_at: number | null
  two_factor: string | null
}

const ORG_OF_TEAM = 'SELECT org_id FROM teams WHERE id = $1'
const ORG_OF_FOLDER = 'SELECT t.org_id FROM folders f JOIN teams t ON t.id = f.team_id WHERE f.id = $1'

/**
 * Throws if a user doesn't meet the conditions of the organisation to which a request belongs. The request's URL
 * contains the ID of the organisation, or of one of its teams or folders.
 */
export async function requireConditionsForRequest(
  service: Service,
  { org, team, project }: { org?: string; team?: string; project?: string },
  person: { id: string; ip?: string },
): Promise<void> {
  const { db } = service
  const inside = team ?? project
  const found =
    org === undefined && inside !== undefined
      ? await firstRow(db.all<{ org_id: string }>(team ? ORG_OF_TEAM : ORG_OF_FOLDER, [inside]))
      : undefined
  const orgId = org ?? found?.org_id
  if (orgId !== undefined) await requireAccessConditions(service, db, orgId, person)
}

/** Returns the condition that a user must still meet to access an organisation's content, or null. */
export async function findUnmetCondition(
  service: Service,
  orgId: string,
  person: { id: string; ip?: string },
): Promise<OrgInfo['gate']> {
  try {
    await requireAccessConditions(service, service.db, orgId, person)
    return null
  } catch (error) {
    if (error instanceof Refusal && error.detail.gate) return error.detail.gate as OrgInfo['gate']
    throw error
  }
}

/**
 * Used instead of an IP address if the user may be in any network, for example when they read an email. It counts as
 * outside all allowed networks.
 */
export const OUTSIDE_ALLOWED_NETWORKS = 'anywhere'

/**
 * Throws if a user doesn't meet an organisation's conditions. The error's `gate` contains the condition that isn't met.
 * Omit `ip` if the user's network was checked before.
 */
export async function requireAccessConditions(
  service: Service,
  db: Db,
  orgId: string,
  { id, ip }: { id: string; ip?: string },
): Promise<void> {
  const standing = await firstRow(
    db.all<PersonConditions>(
      `SELECT o.gates, p.role, p.expires_at, u.two_factor FROM orgs o
       LEFT JOIN org_people p ON p.org_id = o.id AND p.user_id = $2 LEFT JOIN users u ON u.id = $2
       WHERE o.id = $1`,
      [orgId, id],
    ),
  )
  if (!standing) return
  const { role, expires_at: end } = standing
  const now = service.now()
  if (role === 'guest' && end !== null && end <= now)
    throw new Refusal('guest_expired', 'Your guest access has ended', { gate: { kind: 'guest', orgId } })
  if (!standing.gates || role === null) return
  const gates: AccessConditions = JSON.parse(standing.gates)
  if (role === 'guest' && gates.guestTwoFactor && standing.two_factor === null)
    throw new Refusal(
      'two_factor_required',
      'This organization requires two-factor authentication of guests',
      {
        gate: { kind: 'two_factor', orgId },
      },
    )
  if (role === 'member' && gates.allowed && ip && !gates.allowed.some((range) => isIpInCidr(ip, range)))
    throw new Refusal('ip_restricted', 'This organization only allows access from approved networks', {
      gate: { kind: 'ip', ip, orgId },
    })

  const audience = role === 'guest' ? 'guests' : 'members'
  const asked = gates.policies.filter((policy) => ['everyone', audience].includes(policy.audience))
  if (asked.length === 0) return
  const acks = await db.all<{ policy_id: string; at: number }>(
    'SELECT policy_id, at FROM policy_acks WHERE user_id = $1',
    [id],
  )
  const agreedAt = new Map(acks.map(({ policy_id, at }) => [policy_id, at]))
  const open = asked.filter(({ id, cadence }) => {
    const at = agreedAt.get(id)
    return at === undefined || (cadence === 'yearly' && at <= now - YEAR_MS)
  })
  if (open.length === 0) return
  const policies = open.map(({ id, title, text }) => ({ id, title, text }))
  throw new Refusal('policy_required', 'Agree to the organization’s policies first', {
    gate: { kind: 'policy', policies, orgId },
  })
}
