import { emailDomain } from '../../src/shared/cloud/governance.ts'
import { isIpInCidr } from '../../src/shared/cloud/ip-addresses.ts'
import type { NetworkRange } from '../../src/shared/cloud/orgs/identity-records.ts'
import type { OrgState } from '../../src/shared/cloud/orgs/org-context.ts'
import { type Db, placeholders } from '../engines/db.ts'
import type { MessageBus } from '../engines/message-bus.ts'
import { Refusal } from '../refusal.ts'

/**
 * Protects networks that organisations have reserved. From these IP ranges, only the organisation's own accounts may
 * use the service.
 */
export interface NetworkAccessGuard {
  check(userId: string, ip: string): Promise<void>
  /** Makes all processes of the service read the ranges again */
  reloadEverywhere(): void
}

/**
 * How long the ranges are cached, in ms. Processes also notify each other of changes, but such a message can get lost.
 */
const CACHE_MS = 60_000
const WEEK_MS = 7 * 86_400_000

/** Returns the IP ranges that an organisation enforces, as JSON, or null if there are none. */
export const enforcedRanges = ({ governance }: Pick<OrgState, 'governance'>): string | null => {
  const ranges = governance.networkRanges.filter(({ state }) => state === 'enforced').map(({ cidr }) => cidr)
  return governance.governancePlus && ranges.length > 0 ? JSON.stringify(ranges) : null
}

export function createNetworkAccessGuard(db: Db, bus: MessageBus): NetworkAccessGuard {
  let known: Promise<{ id: string; ranges: NetworkRange[] }[]> | null = null
  let readAt = 0
  bus.on('networks', () => {
    known = null
  })
  async function read() {
    const rows = await db.all<{ id: string; value: string }>(
      `SELECT o.id, p.value FROM orgs o JOIN org_parts p ON p.org_id = o.id AND p.part = 'governance'
       WHERE o.networks IS NOT NULL AND o.deleted_at IS NULL`,
    )
    return rows.map(({ id, value }) => {
      const { networkRanges } = JSON.parse(value) as OrgState['governance']
      return { id, ranges: networkRanges.filter(({ state }) => state === 'enforced') }
    })
  }
  function enforced() {
    if (known && performance.now() - readAt < CACHE_MS) return known
    readAt = performance.now()
    const reading = read()
    known = reading
    reading.catch(() => {
      if (known === reading) known = null
    })
    return reading
  }

  return {
    async check(userId, ip) {
      const owners = (await enforced()).flatMap(({ id, ranges }) => {
        const around = ranges.filter(({ cidr }) => isIpInCidr(ip, cidr))
        return around.length > 0 ? [{ id, ranges: around }] : []
      })
      if (owners.length === 0) return
      // Operators of the service are never blocked, whichever ranges are reserved.
      const own = await db.all(
        `SELECT org_id FROM org_people WHERE user_id = $1 AND org_id IN ${placeholders(owners.length, 2)}
         UNION SELECT id FROM users WHERE id = $1 AND operator = 1`,
        [userId, ...owners.map(({ id }) => id)],
      )
      if (own.length > 0) return
      const [user] = await db.all<{ email: string }>('SELECT email FROM users WHERE id = $1', [userId])
      for (const { id, ranges } of owners) {
        const closes = await createAccountBlockCheck(db, id, ranges)
        if (ranges.some((range) => closes(range, user?.email ?? '')))
          throw new Refusal(
            'network_restricted',
            'The organization that runs this network only allows its own accounts here',
          )
      }
    },
    reloadEverywhere() {
      known = null
      bus.publish('networks', '')
    },
  }
}

/**
 * Returns a function that says whether an IP range blocks an account. Any organisation can reserve a range without
 * proving that it owns it. Such a range therefore blocks only accounts with email addresses at the organisation's
 * verified domains. If an operator of the service has added the range, it blocks all accounts outside the organisation.
 */
async function createAccountBlockCheck(db: Db, orgId: string, ranges: readonly NetworkRange[]) {
  const makers = ranges.map(({ createdBy }) => createdBy.id)
  const operators = await db.all<{ id: string }>(
    `SELECT id FROM users WHERE operator = 1 AND id IN ${placeholders(makers.length)}`,
    makers,
  )
  const domains = await db.all<{ name: string }>(
    "SELECT name FROM org_names WHERE org_id = $1 AND kind = 'domain'",
    [orgId],
  )
  return ({ createdBy }: NetworkRange, email: string) =>
    operators.some(({ id }) => id === createdBy.id) ||
    domains.some(({ name }) => name === emailDomain(email.toLowerCase()))
}

/** Counts for each range how many accounts it would have blocked in the last seven days. */
export async function setBlockedAccountCounts(
  { db, now }: { db: Db; now(): number },
  orgId: string,
  ranges: NetworkRange[],
) {
  if (ranges.length === 0) return
  const others = await db.all<{ user_id: string; ip: string; email: string | null }>(
    `SELECT DISTINCT s.user_id, s.ip, u.email FROM auth_sessions s LEFT JOIN users u ON u.id = s.user_id
     WHERE s.active_at > $2 AND s.ip <> '' AND s.user_id NOT IN (SELECT user_id FROM org_people WHERE org_id = $1 AND user_id IS NOT NULL)`,
    [orgId, now() - WEEK_MS],
  )
  const closes = await createAccountBlockCheck(db, orgId, ranges)
  for (const range of ranges) {
    const kept = others.filter(({ ip, email }) => isIpInCidr(ip, range.cidr) && closes(range, email ?? ''))
    range.wouldBlock7d = new Set(kept.map((row) => row.user_id)).size
  }
}
