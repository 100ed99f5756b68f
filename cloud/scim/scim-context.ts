import { emailDomain } from '../../src/shared/cloud/governance.ts'
import type { OrganisationRules } from '../../src/shared/cloud/orgs/index.ts'
import type { OrgContext } from '../../src/shared/cloud/orgs/org-context.ts'
import { createProvisioningOperations } from '../../src/shared/cloud/orgs/provisioning.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { runWithLocale } from '../language.ts'
import { storeLogEvents } from '../orgs/activity-log.ts'
import { createOrgContext, readStatePart, storeChangedPeople, storeStatePart } from '../orgs/org-state.ts'
import type { Org } from '../orgs/orgs.ts'
import { readOrgPeople, removePersonFromOrg, runOrgRulesAndStore } from '../orgs/run-org-rules.ts'
import { removeFromGroups } from '../orgs/user-groups.ts'
import { findTenant } from '../saml/tenants.ts'
import { randomCharacters } from '../secrets.ts'
import type { Service } from '../service.ts'
import { ScimError, type ScimFields } from './scim-protocol.ts'

/**
 * The context of an identity provider's request: its organisation, and the database transaction in which everything
 * runs
 */
export interface ScimContext {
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
export interface ScimLink {
  id: string
  kind: 'user' | 'group'
  /** A member's email address. For a group, the kind and ID of what it corresponds to, such as "workspace:12". */
  target: string
  record: ScimFields
  created_at: number
  updated_at: number
}

const NO_USER = { id: '', email: '', name: '', picture: '' }

/** Runs an operation on the organisation on behalf of the identity provider, and stores the changes. */
export const runRulesForProvider = <T>(
  { service, t, org, from }: ScimContext,
  run: (rules: OrganisationRules, orgContext: OrgContext) => T,
): Promise<T> => runOrgRulesAndStore(service, t, org, { ...from, caller: { user: NO_USER } }, run)

/**
 * Like `runRulesForProvider`, but loads only the person with this email address. Identity providers send a separate
 * request for each of thousands of people, so loading the whole organisation each time would be slow. Set
 * `mayBeRemoved` if `run` may remove the person.
 */
export async function runPersonRulesAndStore<T>(
  { service, t, org, from }: ScimContext,
  email: string,
  run: (rules: ReturnType<typeof createProvisioningOperations>) => T,
  mayBeRemoved = false,
): Promise<T> {
  const [person] = await readOrgPeople(t, org.id, email)
  // If the person is removed, their files and teams go to the admin who joined first. This admin must also be loaded
  // because the last admin of an organisation can't be removed.
  const heir =
    mayBeRemoved &&
    (await firstRow(
      t.all<{ email: string; user_id: string }>(
        `SELECT email, user_id FROM org_people
         WHERE org_id = $1 AND role = 'admin' AND user_id IS NOT NULL AND email <> $2 ORDER BY joined_at, email LIMIT 1`,
        [org.id, email],
      ),
    ))
  const others = heir ? await readOrgPeople(t, org.id, heir.email) : []
  const by = { ...from, caller: { user: NO_USER } }
  const orgContext = createOrgContext(service, org, by, {
    people: person ? [person, ...others] : [],
    counter: await readStatePart(t, org.id, 'counter'),
    identity: await readStatePart(t, org.id, 'identity'),
  })
  const before = structuredClone(orgContext.org)
  const answer = runWithLocale('', () => run(createProvisioningOperations(orgContext)))
  if (orgContext.org.counter !== before.counter)
    await storeStatePart(t, org.id, 'counter', orgContext.org.counter)
  if (orgContext.org.identity.removed?.length !== before.identity.removed?.length)
    await storeStatePart(t, org.id, 'identity', orgContext.org.identity)
  await storeChangedPeople(service, t, orgContext, before)
  if (person && !orgContext.org.people.some((one) => one.email === email)) {
    await removeFromGroups(t, org.id, email)
    await removePersonFromOrg(service, t, org.id, person, heir ? heir.user_id : '')
  }
  await storeLogEvents(t, orgContext.org)
  return answer
}

type Row = Omit<ScimLink, 'record'> & { record: string }

/**
 * Returns the users or groups that the identity provider manages. With `target`, returns only the entry for this member
 * or group.
 */
export async function findLinks(
  { t, tenant }: ScimContext,
  kind: ScimLink['kind'],
  target?: string,
): Promise<ScimLink[]> {
  const rows = await t.all<Row>(
    `SELECT * FROM scim_links WHERE tenant = $1 AND kind = $2 ${target === undefined ? '' : 'AND target = $3'}
     ORDER BY created_at, id`,
    target === undefined ? [tenant, kind] : [tenant, kind, target],
  )
  return rows.map((row) => ({ ...row, record: JSON.parse(row.record) }))
}

export async function requireLink(
  { t, tenant }: ScimContext,
  kind: ScimLink['kind'],
  id: string,
): Promise<ScimLink> {
  const row = await firstRow(
    t.all<Row>('SELECT * FROM scim_links WHERE tenant = $1 AND kind = $2 AND id = $3', [tenant, kind, id]),
  )
  if (!row) throw new ScimError(404, `There is no ${kind} ${id}`)
  return { ...row, record: JSON.parse(row.record) }
}

export async function storeLink(
  { service, t, tenant }: ScimContext,
  link: Pick<ScimLink, 'kind' | 'target' | 'record'> & Partial<ScimLink>,
): Promise<ScimLink> {
  const now = service.now()
  const next: ScimLink = { id: randomCharacters(24), created_at: now, ...link, updated_at: now }
  await t.all(
    `INSERT INTO scim_links (tenant, id, kind, target, record, created_at, updated_at)
     VALUES ($1, $2, $3, $4, $5, $6, $7)
     ON CONFLICT (tenant, id) DO UPDATE
       SET target = excluded.target, record = excluded.record, updated_at = excluded.updated_at`,
    [tenant, next.id, next.kind, next.target, JSON.stringify(next.record), next.created_at, now],
  )
  return next
}

export const deleteLink = ({ t, tenant }: ScimContext, { id }: ScimLink) =>
  t.all('DELETE FROM scim_links WHERE tenant = $1 AND id = $2', [tenant, id])

/**
 * Returns a function that checks whether the identity provider manages an email address. The address must be at a
 * verified domain that isn't assigned to another provider.
 */
export async function createManagedEmailCheck({
  t,
  tenant,
}: ScimContext): Promise<(email: string) => boolean> {
  const own = await findTenant(t, tenant)
  return (email) => {
    const domain = emailDomain(email)
    return Boolean(own && domain && own.isVerifiedDomain(domain) && own.isResponsibleForDomain(domain))
  }
}

export const scimMetaOf = (baseUrl: string, type: 'User' | 'Group', link: ScimLink) => ({
  resourceType: type,
  location: `${baseUrl}/${type}s/${link.id}`,
  created: new Date(link.created_at).toISOString(),
  lastModified: new Date(link.updated_at).toISOString(),
})
