import { emailDomain } from '../../src/shared/cloud/governance.ts'
import type { Desk } from '../../src/shared/cloud/orgs/desk.ts'
import type { OrganisationRules } from '../../src/shared/cloud/orgs/index.ts'
import { provisioning } from '../../src/shared/cloud/orgs/provisioning.ts'
import { type Db, one } from '../engines/db.ts'
import { inLanguage } from '../language.ts'
import { deskOf, partOf, storePart, storePeople } from '../orgs/desk.ts'
import { leaveGroups } from '../orgs/groups.ts'
import { storeLog } from '../orgs/log.ts'
import type { Org } from '../orgs/orgs.ts'
import { dropPerson, peopleOf, withRules } from '../orgs/rules.ts'
import { tenantOf } from '../saml/tenants.ts'
import { random } from '../secrets.ts'
import type { Service } from '../service.ts'
import { type Fields, ScimError } from './protocol.ts'

/**
 * The context of an identity provider's request: its organisation, and the database transaction in which everything
 * runs
 */
export interface Work {
  service: Service
  t: Db
  org: Org
  tenant: string
  from: { client: string; ip: string }
  /** Base URL of the identity provider's people and groups */
  base: string
  /**
   * Clients to notify after the transaction: `sessions` that have ended, people who have left (`gone`), and people
   * whose details have changed
   */
  after: { sessions: string[]; gone: string[]; changed: string[] }
}

/** Connects a person or group of the identity provider with the organisation's member or group */
export interface Link {
  id: string
  kind: 'user' | 'group'
  /** A member's email address. For a group, the kind and ID of what it corresponds to, such as "workspace:12". */
  target: string
  record: Fields
  created_at: number
  updated_at: number
}

const NO_USER = { id: '', email: '', name: '', picture: '' }

/** Calls `run` with the organisation's rules on behalf of the identity provider, and stores the changes. */
export const ruled = <T>(
  { service, t, org, from }: Work,
  run: (rules: OrganisationRules, desk: Desk) => T,
): Promise<T> => withRules(service, t, org, { ...from, caller: { user: NO_USER } }, run)

/**
 * Like `ruled`, but loads only the person with this email address. Identity providers send a separate request for each
 * of thousands of people, so loading the whole organisation each time would be slow. Set `mayLeave` if `run` may remove
 * the person.
 */
export async function ruledAlone<T>(
  { service, t, org, from }: Work,
  email: string,
  run: (rules: ReturnType<typeof provisioning>) => T,
  mayLeave = false,
): Promise<T> {
  const [person] = await peopleOf(t, org.id, email)
  // The admin who joined first takes over what a removed person leaves behind. Loading them also shows the rules that
  // the organisation still has an admin.
  const heir =
    mayLeave &&
    (await one(
      t.all<{ email: string; user_id: string }>(
        `SELECT email, user_id FROM org_people
         WHERE org_id = $1 AND role = 'admin' AND user_id IS NOT NULL AND email <> $2 ORDER BY joined_at, email LIMIT 1`,
        [org.id, email],
      ),
    ))
  const others = heir ? await peopleOf(t, org.id, heir.email) : []
  const by = { ...from, caller: { user: NO_USER } }
  const desk = deskOf(service, org, by, {
    people: person ? [person, ...others] : [],
    counter: await partOf(t, org.id, 'counter'),
    identity: await partOf(t, org.id, 'identity'),
  })
  const before = structuredClone(desk.org)
  const answer = inLanguage('', () => run(provisioning(desk)))
  if (desk.org.counter !== before.counter) await storePart(t, org.id, 'counter', desk.org.counter)
  if (desk.org.identity.removed?.length !== before.identity.removed?.length)
    await storePart(t, org.id, 'identity', desk.org.identity)
  await storePeople(service, t, desk, before)
  if (person && !desk.org.people.some((one) => one.email === email)) {
    await leaveGroups(t, org.id, email)
    await dropPerson(service, t, org.id, person, heir ? heir.user_id : '')
  }
  await storeLog(t, desk.org)
  return answer
}

type Row = Omit<Link, 'record'> & { record: string }

/**
 * Returns the identity provider's people or groups. If `target` is given, returns only the one that corresponds to it.
 */
export async function linksOf({ t, tenant }: Work, kind: Link['kind'], target?: string): Promise<Link[]> {
  const rows = await t.all<Row>(
    `SELECT * FROM scim_links WHERE tenant = $1 AND kind = $2 ${target === undefined ? '' : 'AND target = $3'}
     ORDER BY created_at, id`,
    target === undefined ? [tenant, kind] : [tenant, kind, target],
  )
  return rows.map((row) => ({ ...row, record: JSON.parse(row.record) }))
}

export async function linkOf({ t, tenant }: Work, kind: Link['kind'], id: string): Promise<Link> {
  const row = await one(
    t.all<Row>('SELECT * FROM scim_links WHERE tenant = $1 AND kind = $2 AND id = $3', [tenant, kind, id]),
  )
  if (!row) throw new ScimError(404, `There is no ${kind} ${id}`)
  return { ...row, record: JSON.parse(row.record) }
}

export async function putLink(
  { service, t, tenant }: Work,
  link: Pick<Link, 'kind' | 'target' | 'record'> & Partial<Link>,
): Promise<Link> {
  const now = service.now()
  const next: Link = { id: random(24), created_at: now, ...link, updated_at: now }
  await t.all(
    `INSERT INTO scim_links (tenant, id, kind, target, record, created_at, updated_at)
     VALUES ($1, $2, $3, $4, $5, $6, $7)
     ON CONFLICT (tenant, id) DO UPDATE
       SET target = excluded.target, record = excluded.record, updated_at = excluded.updated_at`,
    [tenant, next.id, next.kind, next.target, JSON.stringify(next.record), next.created_at, now],
  )
  return next
}

export const dropLink = ({ t, tenant }: Work, { id }: Link) =>
  t.all('DELETE FROM scim_links WHERE tenant = $1 AND id = $2', [tenant, id])

/**
 * Returns a function that checks whether the identity provider manages an email address. The address must be at a
 * verified domain that isn't assigned to another provider.
 */
export async function ownAddresses({ t, tenant }: Work): Promise<(email: string) => boolean> {
  const own = await tenantOf(t, tenant)
  return (email) => {
    const domain = emailDomain(email)
    return Boolean(own && domain && own.isProven(domain) && own.hasDomain(domain))
  }
}

export const metaOf = (base: string, type: 'User' | 'Group', link: Link) => ({
  resourceType: type,
  location: `${base}/${type}s/${link.id}`,
  created: new Date(link.created_at).toISOString(),
  lastModified: new Date(link.updated_at).toISOString(),
})
