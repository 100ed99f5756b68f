import { removedEmailCheck } from '../../src/shared/cloud/orgs/org-context.ts'
import type { OrgPerson, PersonIdp } from '../../src/shared/cloud/orgs/records.ts'
import { deleteSessions } from '../accounts/sessions.ts'
import { userByEmail } from '../accounts/users.ts'
import { type Db, firstRow } from '../engines/db.ts'
import { changeEmailIfFree } from '../orgs/change-email.ts'
import { readStatePart, storeStatePart } from '../orgs/org-state.ts'
import { readOrgPeople } from '../orgs/run-org-rules.ts'
import {
  createManagedEmailCheck,
  deleteLink,
  findLinks,
  requireLink,
  runPersonRulesAndStore,
  type ScimContext,
  type ScimLink,
  scimMetaOf,
  storeLink,
} from './scim-context.ts'
import {
  attributeAsBoolean,
  attributeAsText,
  ENTERPRISE_SCHEMA,
  ScimError,
  type ScimFields,
  USER_SCHEMA,
} from './scim-protocol.ts'

const EMAIL_PATTERN = /^[^@\s]+@[^@\s]+$/
const fieldsOrEmpty = (value: unknown): ScimFields =>
  (typeof value === 'object' && value !== null ? value : {}) as ScimFields

/**
 * Returns the email address with which a person logs in. This is their `userName` if it is an email address, or else
 * their primary address.
 */
function emailOfScimUser({ userName, emails }: ScimFields): string {
  const list = (Array.isArray(emails) ? emails : []).map(fieldsOrEmpty)
  const first = list.find(({ primary }) => attributeAsBoolean(primary, false)) ?? list[0]
  const found = [attributeAsText(userName), attributeAsText(first?.value)].find(
    (text) => text && EMAIL_PATTERN.test(text),
  )
  if (!found) throw new ScimError(400, 'userName must be an email address', 'invalidValue')
  return found.toLowerCase()
}

function nameOfScimUser({ displayName, name }: ScimFields): string | undefined {
  const { formatted, givenName, familyName } = fieldsOrEmpty(name)
  const whole = [attributeAsText(givenName), attributeAsText(familyName)].filter(Boolean).join(' ')
  return attributeAsText(displayName) ?? attributeAsText(formatted) ?? (whole || undefined)
}

/**
 * Returns the details about a person that the organisation stores from the identity provider, such as their department.
 */
function toIdpProfile(fields: ScimFields): PersonIdp {
  const { manager, ...work } = fieldsOrEmpty(fields[ENTERPRISE_SCHEMA])
  const boss = fieldsOrEmpty(manager)
  const texts = {
    displayName: nameOfScimUser(fields),
    externalId: attributeAsText(fields.externalId),
    employeeNumber: attributeAsText(work.employeeNumber),
    costCenter: attributeAsText(work.costCenter),
    organization: attributeAsText(work.organization),
    division: attributeAsText(work.division),
    department: attributeAsText(work.department),
    managerValue: attributeAsText(boss.value) ?? attributeAsText(manager),
    managerDisplayName: attributeAsText(boss.displayName),
  }
  const known = Object.fromEntries(Object.entries(texts).filter(([, text]) => text !== undefined))
  return { provisionedBy: 'scim', scimActive: true, title: attributeAsText(fields.title) ?? '', ...known }
}

const toScimUser = (
  { base }: ScimContext,
  link: ScimLink,
  memberEmails: ReadonlySet<string>,
): ScimFields => ({
  schemas: [USER_SCHEMA, ...(link.record[ENTERPRISE_SCHEMA] ? [ENTERPRISE_SCHEMA] : [])],
  emails: [{ value: link.target, type: 'work', primary: true }],
  ...link.record,
  id: link.id,
  // An admin may have removed the person since the provider's last update. They are then inactive too.
  active: attributeAsBoolean(link.record.active, true) && memberEmails.has(link.target),
  meta: scimMetaOf(base, 'User', link),
})

/**
 * Returns the organisation's members, or only the one with this email address. Guests are left out, because identity
 * providers can't manage them.
 */
const membersWithoutGuests = async (t: Db, orgId: string, email?: string): Promise<OrgPerson[]> =>
  (await readOrgPeople(t, orgId, email)).filter(({ role }) => role !== 'guest')

/**
 * Returns all users at the identity provider's domains, in SCIM format. Members who joined before the provider was
 * connected are linked to it, so that it can manage them. If `userName` is an email address, only the user with this
 * address is returned.
 */
export async function listAndLinkScimUsers(context: ScimContext, userName?: string): Promise<ScimFields[]> {
  // If `userName` is an email address, it is the one with which the person logs in. So only this person has to be
  // loaded.
  const name = attributeAsText(userName)
  const email = name && EMAIL_PATTERN.test(name) ? name.toLowerCase() : undefined
  const links = await findLinks(context, 'user', email)
  const members = await membersWithoutGuests(context.t, context.org.id, email)
  const isOwn = await createManagedEmailCheck(context)
  const known = new Set(links.map(({ target }) => target))
  for (const { email, name } of members) {
    if (known.has(email) || !isOwn(email)) continue
    const record = { userName: email, active: true, ...(name && { displayName: name }) }
    links.push(await storeLink(context, { kind: 'user', target: email, record }))
  }
  const people = new Set(members.map(({ email }) => email))
  return links.map((link) => toScimUser(context, link, people))
}

export async function readScimUser(context: ScimContext, id: string): Promise<ScimFields> {
  const link = await requireLink(context, 'user', id)
  const members = await membersWithoutGuests(context.t, context.org.id, link.target)
  return toScimUser(context, link, new Set(members.map(({ email }) => email)))
}

/**
 * Adds a person for the identity provider, or updates them. Removes them from the organisation if the provider has
 * deactivated them.
 */
export async function saveScimUser(
  context: ScimContext,
  fields: ScimFields,
  existingId?: string,
): Promise<ScimFields> {
  const { t, org } = context
  const before = existingId === undefined ? null : await requireLink(context, 'user', existingId)
  const email = emailOfScimUser(fields)
  const isOwn = await createManagedEmailCheck(context)
  if (!isOwn(email))
    throw new ScimError(400, `${email} isn't at a verified domain of this identity provider`, 'invalidValue')
  const same = await firstRow(
    t.all<{ id: string }>(
      "SELECT id FROM scim_links WHERE tenant = $1 AND kind = 'user' AND target = $2 AND id <> $3",
      [context.tenant, email, existingId ?? ''],
    ),
  )
  if (same) throw new ScimError(409, `${email} is there already`, 'uniqueness')
  if (before && before.target !== email) {
    // People log in with their email address. So the provider may only change it if it manages both the old and the new
    // domain.
    if (!isOwn(before.target))
      throw new ScimError(
        400,
        `${before.target} isn't at a verified domain of this identity provider any more`,
        'mutability',
      )
    if (!(await changeEmailIfFree(t, org.id, before.target, email, context.service.now())))
      throw new ScimError(409, `${email} belongs to somebody else`, 'uniqueness')
  }

  const active = attributeAsBoolean(fields.active, true)
  const account = await userByEmail(t, email)
  const proven = account?.confirmed_at ? account : null
  // If an admin has removed a person, the provider's updates don't add them again. They are only added if the provider
  // changes them from inactive to active.
  const identity = await readStatePart(t, org.id, 'identity')
  const staysOut =
    before !== null &&
    attributeAsBoolean(before.record.active, true) &&
    removedEmailCheck(identity)(before.target) &&
    (await membersWithoutGuests(t, org.id, email)).length === 0
  if (staysOut && before.target !== email) {
    const removed = [...(identity.removed ?? []), email]
    await storeStatePart(t, org.id, 'identity', { ...identity, removed })
  }
  const isIn = active && !staysOut
  if (isIn)
    await runPersonRulesAndStore(context, email, (rules) =>
      rules.add({ email, account: proven }, toIdpProfile(fields)),
    )
  else if (!active) await removeMemberAndEndSessions(context, email)
  if (proven) context.after.changed.push(proven.id)

  const { id: _, active: __, ...kept } = fields
  const link = await storeLink(context, {
    ...before,
    kind: 'user',
    target: email,
    record: { ...kept, active },
  })
  const name = nameOfScimUser(fields)
  // Keep a name that the user has chosen, unless the provider's name for them has changed.
  if (isIn && proven && name && before && nameOfScimUser(before.record) !== name)
    await t.all('UPDATE users SET name = $2 WHERE id = $1', [proven.id, name])
  return toScimUser(context, link, new Set(isIn ? [email] : []))
}

export async function deleteScimUser(context: ScimContext, id: string): Promise<void> {
  const link = await requireLink(context, 'user', id)
  await removeMemberAndEndSessions(context, link.target)
  await deleteLink(context, link)
}

async function removeMemberAndEndSessions(context: ScimContext, email: string) {
  const gone = await runPersonRulesAndStore(context, email, (rules) => rules.remove(email), true)
  if (!gone || gone.pending) return
  context.after.gone.push(gone.id)
  context.after.sessions.push(...(await deleteSessions(context.t, gone.id)))
}
