import { ipInCidr } from '../../src/shared/cloud/addresses.ts'
import type { OrgState } from '../../src/shared/cloud/orgs/desk.ts'
import type { NetworkRange } from '../../src/shared/cloud/orgs/identity-records.ts'
import type { Bus } from '../engines/bus.ts'
import { type Db, places } from '../engines/db.ts'
import { Refusal } from '../refusal.ts'

/** Networks whose organisation lets nobody but its own people in from there. */
export interface Networks {
  check(userId: string, ip: string): Promise<void>
  /** Reads them anew in every process. */
  tellChanged(): void
}

/** ms that they are remembered, should a notice get lost. */
const REMEMBERED = 60_000
const WEEK = 7 * 86_400_000

/** The ranges that an organisation enforces; null for none. */
export const enforcedRanges = ({ governance }: Pick<OrgState, 'governance'>): string | null => {
  const ranges = governance.networkRanges.filter(({ state }) => state === 'enforced').map(({ cidr }) => cidr)
  return governance.governancePlus && ranges.length > 0 ? JSON.stringify(ranges) : null
}

export function openNetworks(db: Db, bus: Bus): Networks {
  let known: Promise<{ id: string; ranges: string[] }[]> | null = null
  let readAt = 0
  bus.on('networks', () => {
    known = null
  })
  async function read() {
    const rows = await db.all<{ id: string; networks: string }>(
      'SELECT id, networks FROM orgs WHERE networks IS NOT NULL AND deleted_at IS NULL',
    )
    return rows.map(({ id, networks }) => ({ id, ranges: JSON.parse(networks) as string[] }))
  }
  function enforced() {
    if (known && performance.now() - readAt < REMEMBERED) return known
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
      const owners = (await enforced()).filter(({ ranges }) => ranges.some((range) => ipInCidr(ip, range)))
      if (owners.length === 0) return
      // whoever runs the service has to get in, should somebody claim a network that isn't theirs
      const own = await db.all(
        `SELECT org_id FROM org_people WHERE user_id = $1 AND org_id IN ${places(owners.length, 2)}
         UNION SELECT id FROM users WHERE id = $1 AND operator = 1`,
        [userId, ...owners.map(({ id }) => id)],
      )
      if (own.length === 0)
        throw new Refusal(
          'network_restricted',
          'The organization that runs this network only allows its own accounts here',
        )
    },
    tellChanged() {
      known = null
      bus.tell('networks', '')
    },
  }
}

/** Counts whom each range would have kept out in the last seven days: others' accounts that logged in from there. */
export async function countBlocked(
  { db, now }: { db: Db; now(): number },
  orgId: string,
  ranges: NetworkRange[],
) {
  if (ranges.length === 0) return
  const others = await db.all<{ user_id: string; ip: string }>(
    `SELECT DISTINCT user_id, ip FROM auth_sessions WHERE active_at > $2
       AND user_id NOT IN (SELECT user_id FROM org_people WHERE org_id = $1 AND user_id IS NOT NULL)`,
    [orgId, now() - WEEK],
  )
  for (const range of ranges) {
    const kept = others.filter(({ ip }) => ipInCidr(ip, range.cidr))
    range.wouldBlock7d = new Set(kept.map((row) => row.user_id)).size
  }
}
