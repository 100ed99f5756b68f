import { removedFrom } from '../../src/shared/cloud/orgs/desk.ts'
import type { OrgPerson, PersonIdp } from '../../src/shared/cloud/orgs/records.ts'
import { endSessions } from '../accounts/sessions.ts'
import { userByEmail } from '../accounts/users.ts'
import { type Db, one } from '../engines/db.ts'
import { partOf, storePart } from '../orgs/desk.ts'
import { renamePerson } from '../orgs/rename.ts'
import { peopleOf } from '../orgs/rules.ts'
import { ENTERPRISE, type Fields, flagOf, ScimError, textOf, USER } from './protocol.ts'
import {
  dropLink,
  type Link,
  linkOf,
  linksOf,
  metaOf,
  ownAddresses,
  putLink,
  ruledAlone,
  type Work,
} from './work.ts'

const EMAIL = /^[^@\s]+@[^@\s]+$/
const fieldsIn = (value: unknown): Fields =>
  (typeof value === 'object' && value !== null ? value : {}) as Fields

/** The address that somebody logs in with: their name at the provider, or their first address there. */
function addressOf({ userName, emails }: Fields): string {
  const list = (Array.isArray(emails) ? emails : []).map(fieldsIn)
  const first = list.find(({ primary }) => flagOf(primary, false)) ?? list[0]
  const found = [textOf(userName), textOf(first?.value)].find((text) => text && EMAIL.test(text))
  if (!found) throw new ScimError(400, 'userName must be an email address', 'invalidValue')
  return found.toLowerCase()
}

function nameOf({ displayName, name }: Fields): string | undefined {
  const { formatted, givenName, familyName } = fieldsIn(name)
  const whole = [textOf(givenName), textOf(familyName)].filter(Boolean).join(' ')
  return textOf(displayName) ?? textOf(formatted) ?? (whole || undefined)
}

/** What the organisation keeps of it. */
function idpOf(fields: Fields): PersonIdp {
  const { manager, ...work } = fieldsIn(fields[ENTERPRISE])
  const boss = fieldsIn(manager)
  const texts = {
    displayName: nameOf(fields),
    externalId: textOf(fields.externalId),
    employeeNumber: textOf(work.employeeNumber),
    costCenter: textOf(work.costCenter),
    organization: textOf(work.organization),
    division: textOf(work.division),
    department: textOf(work.department),
    managerValue: textOf(boss.value) ?? textOf(manager),
    managerDisplayName: textOf(boss.displayName),
  }
  const known = Object.fromEntries(Object.entries(texts).filter(([, text]) => text !== undefined))
  return { provisionedBy: 'scim', scimActive: true, title: textOf(fields.title) ?? '', ...known }
}

const userOf = ({ base }: Work, link: Link, people: ReadonlySet<string>): Fields => ({
  schemas: [USER, ...(link.record[ENTERPRISE] ? [ENTERPRISE] : [])],
  emails: [{ value: link.target, type: 'work', primary: true }],
  ...link.record,
  id: link.id,
  // an admin may have removed them since
  active: flagOf(link.record.active, true) && people.has(link.target),
  meta: metaOf(base, 'User', link),
})

/** Those whom providers may manage, never guests; or the one with an address. */
const membersIn = async (t: Db, orgId: string, email?: string): Promise<OrgPerson[]> =>
  (await peopleOf(t, orgId, email)).filter(({ role }) => role !== 'guest')

/**
 * Everybody at the provider's domains, or who can have the `userName` that it asks for. Who was there before it came is
 * found too, so that it can take them over.
 */
export async function users(work: Work, userName?: string): Promise<Fields[]> {
  // an address as a name is the one that they log in with
  const name = textOf(userName)
  const email = name && EMAIL.test(name) ? name.toLowerCase() : undefined
  const links = await linksOf(work, 'user', email)
  const members = await membersIn(work.t, work.org.id, email)
  const isOwn = await ownAddresses(work)
  const known = new Set(links.map(({ target }) => target))
  for (const { email, name } of members) {
    if (known.has(email) || !isOwn(email)) continue
    const record = { userName: email, active: true, ...(name && { displayName: name }) }
    links.push(await putLink(work, { kind: 'user', target: email, record }))
  }
  const people = new Set(members.map(({ email }) => email))
  return links.map((link) => userOf(work, link, people))
}

export async function user(work: Work, id: string): Promise<Fields> {
  const link = await linkOf(work, 'user', id)
  const members = await membersIn(work.t, work.org.id, link.target)
  return userOf(work, link, new Set(members.map(({ email }) => email)))
}

/** Makes somebody a member, changes what is known of them, or takes them out where they aren't active any more. */
export async function saveUser(work: Work, fields: Fields, id?: string): Promise<Fields> {
  const { t, org } = work
  const before = id === undefined ? null : await linkOf(work, 'user', id)
  const email = addressOf(fields)
  const isOwn = await ownAddresses(work)
  if (!isOwn(email))
    throw new ScimError(400, `${email} isn't at a verified domain of this identity provider`, 'invalidValue')
  const same = await one(
    t.all<{ id: string }>(
      "SELECT id FROM scim_links WHERE tenant = $1 AND kind = 'user' AND target = $2 AND id <> $3",
      [work.tenant, email, id ?? ''],
    ),
  )
  if (same) throw new ScimError(409, `${email} is there already`, 'uniqueness')
  if (before && before.target !== email) {
    // the address is what somebody logs in with: only who has both may change it
    if (!isOwn(before.target))
      throw new ScimError(
        400,
        `${before.target} isn't at a verified domain of this identity provider any more`,
        'mutability',
      )
    if (!(await renamePerson(t, org.id, before.target, email, work.service.now())))
      throw new ScimError(409, `${email} belongs to somebody else`, 'uniqueness')
  }

  const active = flagOf(fields.active, true)
  const account = await userByEmail(t, email)
  const proven = account?.confirmed_at ? account : null
  // of somebody whom an admin removed the provider tells on: only when it makes them active is that its word
  const identity = await partOf(t, org.id, 'identity')
  const staysOut =
    before !== null &&
    flagOf(before.record.active, true) &&
    removedFrom(identity)(before.target) &&
    (await membersIn(t, org.id, email)).length === 0
  if (staysOut && before.target !== email) {
    const removed = [...(identity.removed ?? []), email]
    await storePart(t, org.id, 'identity', { ...identity, removed })
  }
  const isIn = active && !staysOut
  if (isIn) await ruledAlone(work, email, (rules) => rules.add({ email, account: proven }, idpOf(fields)))
  else if (!active) await takeOut(work, email)
  if (proven) work.after.changed.push(proven.id)

  const { id: _, active: __, ...kept } = fields
  const link = await putLink(work, { ...before, kind: 'user', target: email, record: { ...kept, active } })
  const name = nameOf(fields)
  // a name that the person chose stays until the provider has another one
  if (isIn && proven && name && before && nameOf(before.record) !== name)
    await t.all('UPDATE users SET name = $2 WHERE id = $1', [proven.id, name])
  return userOf(work, link, new Set(isIn ? [email] : []))
}

export async function deleteUser(work: Work, id: string): Promise<void> {
  const link = await linkOf(work, 'user', id)
  await takeOut(work, link.target)
  await dropLink(work, link)
}

/** Ends somebody's seat and their sign-ins. */
async function takeOut(work: Work, email: string) {
  const gone = await ruledAlone(work, email, (rules) => rules.remove(email), true)
  if (!gone || gone.pending) return
  work.after.gone.push(gone.id)
  work.after.sessions.push(...(await endSessions(work.t, gone.id)))
}
