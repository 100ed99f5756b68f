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

/** An identity provider at work on its organisation, in one transaction. */
export interface Work {
  service: Service
  t: Db
  org: Org
  tenant: string
  from: { client: string; ip: string }
  /** Where its resources are. */
  base: string
  /** What is told once the transaction stands: ended sessions, people who are out, and whose record changed. */
  after: { sessions: string[]; gone: string[]; changed: string[] }
}

/** What a provider calls a person or a group. */
export interface Link {
  id: string
  kind: 'user' | 'group'
  /** A person's address; a group's kind and id. */
  target: string
  record: Fields
  created_at: number
  updated_at: number
}

const NOBODY = { id: '', email: '', name: '', picture: '' }

/** Runs the organisation's rules for the provider. */
export const ruled = <T>(
  { service, t, org, from }: Work,
  run: (rules: OrganisationRules, desk: Desk) => T,
): Promise<T> => withRules(service, t, org, { ...from, caller: { user: NOBODY } }, run)

/**
 * Runs the rules for one person. Providers send thousands one by one: no more of the organisation is read than that
 * takes.
 */
export async function ruledAlone<T>(
  { service, t, org, from }: Work,
  email: string,
  run: (rules: ReturnType<typeof provisioning>) => T,
  mayLeave = false,
): Promise<T> {
  const [person] = await peopleOf(t, org.id, email)
  // whoever is there longest takes over what somebody leaves, and is the admin whom an organisation keeps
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
  const by = { ...from, caller: { user: NOBODY } }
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

/** All of a kind, or the one for a target. */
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

/** Says whether an address is the provider's to manage: at a verified domain that no other provider has. */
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
