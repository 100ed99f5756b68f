/*
 * Answers an identity provider's requests about groups by mapping each one to a workspace, billing
 * group or user group through a stored link. The link keeps the provider's attributes and the
 * target, while the members are worked out from the organisation's current state for each
 * response. A save settles the target, applies only the difference between wanted and present
 * members, and stores the link last because a new target is known only once the rules have run.
 * The provider names people by link ID and the organisation by email address, so the user links
 * translate between the two.
 */
import type { OrganisationRules } from '../../src/shared/cloud/orgs/index.ts'
import type { OrgContext } from '../../src/shared/cloud/orgs/org-context.ts'
import type { OrgPerson } from '../../src/shared/cloud/orgs/records.ts'
import {
  deleteLink,
  findLinks,
  requireLink,
  runRulesForProvider,
  type ScimContext,
  type ScimLink,
  scimMetaOf,
  storeLink,
} from './scim-context.ts'
import { attributeAsText, GROUP_SCHEMA, ScimError, type ScimFields } from './scim-protocol.ts'

/**
 * What a group of the identity provider corresponds to in the organisation: a workspace, a billing group or a user
 * group
 */
type GroupTargetKind = 'workspace' | 'billing' | 'group'

const hasSameName = (name: string) => (one: { name: string }) => one.name.toLowerCase() === name.toLowerCase()

/**
 * Finds the workspace, billing group or user group that has the same name as a new group of the identity provider and
 * isn't in `usedTargets`. If there is none, creates a user group. Returns its kind and ID, such as "workspace:12".
 */
function findOrCreateGroupTarget(
  context: OrgContext,
  rules: OrganisationRules,
  name: string,
  usedTargets: ReadonlySet<string>,
): string {
  const { workspaces, billingGroups, groups } = context.org
  const lists: [GroupTargetKind, { id: string; name: string }[]][] = [
    ['workspace', workspaces],
    ['billing', billingGroups],
    ['group', groups],
  ]
  // The order of the lists decides which match wins. If workspace 12 and user group 5 are both
  // called "Sales", the result is "workspace:12", or "group:5" if another link already uses that
  // workspace.
  for (const [kind, list] of lists)
    for (const { id } of list.filter(hasSameName(name)))
      if (!usedTargets.has(`${kind}:${id}`)) return `${kind}:${id}`
  const group = rules.orgs.createGroup(context.org.id, { name })
  // Renaming and deletion check this flag, so a user group that was merely matched by name keeps
  // its name and isn't deleted with the link.
  group.external = true
  return `group:${group.id}`
}

const parseGroupTarget = (target: string) => target.split(':') as [GroupTargetKind, string]

/**
 * For a user group, the members are copied into a set here, so the check doesn't see later
 * changes. Create a new check after changing members. If the group no longer exists, nobody counts
 * as a member.
 */
function createMemberCheck(context: OrgContext, target: string): (person: OrgPerson) => boolean {
  const [kind, id] = parseGroupTarget(target)
  if (kind === 'workspace') return ({ workspaceId }) => workspaceId === id
  if (kind === 'billing') return ({ billingGroupId }) => billingGroupId === id
  const group = context.org.groups.find((one) => one.id === id)
  const members = new Set(group?.members.map((member) => member.id))
  return (person) => members.has(person.id)
}

function changeGroupMembers(
  rules: OrganisationRules,
  orgId: string,
  target: string,
  addedUserIds: string[],
  removedUserIds: string[],
) {
  const [kind, id] = parseGroupTarget(target)
  if (kind === 'group') return rules.orgs.setGroupMembers(id, { add: addedUserIds, remove: removedUserIds })
  // Workspace and billing group are single fields of a person, unlike user groups, which list
  // their members.
  const place = kind === 'workspace' ? 'workspaceId' : 'billingGroupId'
  if (addedUserIds.length > 0) rules.admin.updatePeople(orgId, { userIds: addedUserIds, [place]: id })
  // Null clears the field whatever it holds, so `removedUserIds` may only contain people who are
  // in this target now.
  if (removedUserIds.length > 0) rules.admin.updatePeople(orgId, { userIds: removedUserIds, [place]: null })
}

/**
 * The link's own ID and the computed members come after the stored record, so that they win over
 * attributes of the same name.
 */
const toScimGroup = ({ base }: ScimContext, link: ScimLink, members: readonly ScimLink[]): ScimFields => ({
  schemas: [GROUP_SCHEMA],
  ...link.record,
  id: link.id,
  members: members.map(({ id, target, record }) => ({
    value: id,
    display: attributeAsText(record.displayName) ?? target,
    $ref: `${base}/Users/${id}`,
  })),
  meta: scimMetaOf(base, 'Group', link),
})

const linkedMembersOf = (orgContext: OrgContext, target: string, people: readonly ScimLink[]): ScimLink[] => {
  // User links whose email address no longer belongs to anyone in the organisation drop out here.
  const members = new Set(
    orgContext.org.people.filter(createMemberCheck(orgContext, target)).map(({ email }) => email),
  )
  return people.filter((link) => members.has(link.target))
}

export async function listScimGroups(context: ScimContext): Promise<ScimFields[]> {
  const links = await findLinks(context, 'group')
  const people = await findLinks(context, 'user')
  return runRulesForProvider(context, (_, orgContext) =>
    links.map((link) => toScimGroup(context, link, linkedMembersOf(orgContext, link.target, people))),
  )
}

export async function readScimGroup(context: ScimContext, id: string): Promise<ScimFields> {
  const link = await requireLink(context, 'group', id)
  const people = await findLinks(context, 'user')
  return runRulesForProvider(context, (_, orgContext) =>
    toScimGroup(context, link, linkedMembersOf(orgContext, link.target, people)),
  )
}

/**
 * Creates or updates a group of the identity provider, and adds and removes its members in the organisation. Members
 * whom the provider doesn't manage aren't changed.
 */
export async function saveScimGroup(
  context: ScimContext,
  fields: ScimFields,
  existingId?: string,
): Promise<ScimFields> {
  const before = existingId === undefined ? null : await requireLink(context, 'group', existingId)
  const name = attributeAsText(fields.displayName)
  if (!name) throw new ScimError(400, 'displayName is missing', 'invalidValue')
  // Leaves out the group's own link, so that saving it under an unchanged name isn't a conflict.
  const others = (await findLinks(context, 'group')).filter((link) => link.id !== existingId)
  if (others.some(({ record }) => hasSameName(name)({ name: String(record.displayName) })))
    throw new ScimError(409, `${name} is there already`, 'uniqueness')
  const people = await findLinks(context, 'user')
  // These are link IDs, not the organisation's user IDs. Without a list of members the set is
  // empty, and all non-guest members whom the provider manages are removed from the target.
  const wanted = new Set(
    (Array.isArray(fields.members) ? fields.members : []).map((member) =>
      String((member as ScimFields).value),
    ),
  )
  const { target, members } = await runRulesForProvider(context, (rules, orgContext) => {
    const { org } = orgContext
    // An existing link keeps its target, so a new name at the provider doesn't move it to another
    // workspace or group.
    const target =
      before?.target ??
      findOrCreateGroupTarget(orgContext, rules, name, new Set(others.map((link) => link.target)))
    const [kind, groupId] = parseGroupTarget(target)
    if (kind === 'group' && org.groups.some((one) => one.id === groupId && one.external))
      rules.orgs.updateGroup(groupId, { name })
    const known = new Map(people.map((link) => [link.target, link.id]))
    const isIn = createMemberCheck(orgContext, target)
    const theirs = org.people.filter(({ email, role }) => role !== 'guest' && known.has(email))
    const isWanted = ({ email }: OrgPerson) => wanted.has(known.get(email) ?? '')
    const idsOf = (list: OrgPerson[]) => list.map((person) => person.id)
    // If Ada and Ben are in the target and the provider wants Ben and Cleo, Cleo is added, Ada is
    // removed and Ben is in neither list.
    const add = idsOf(theirs.filter((person) => isWanted(person) && !isIn(person)))
    const remove = idsOf(theirs.filter((person) => !isWanted(person) && isIn(person)))
    changeGroupMembers(rules, org.id, target, add, remove)
    // Computed again after the change, so the response shows the members that the organisation
    // really has.
    return { target, members: linkedMembersOf(orgContext, target, people) }
  })
  const { id: _, members: __, ...record } = fields
  // For an existing group, `before` supplies the ID and creation time, so its row is updated.
  // Otherwise `storeLink` generates both. The new record replaces the old one entirely.
  return toScimGroup(context, await storeLink(context, { ...before, kind: 'group', target, record }), members)
}

/**
 * Deletes a group of the identity provider. The organisation's user group is deleted only if the provider has created
 * it. Workspaces and billing groups are never deleted.
 */
export async function deleteScimGroup(context: ScimContext, id: string): Promise<void> {
  const link = await requireLink(context, 'group', id)
  const [kind, groupId] = parseGroupTarget(link.target)
  await runRulesForProvider(context, (rules, { org }) => {
    if (kind === 'group' && org.groups.some((one) => one.id === groupId && one.external))
      rules.orgs.deleteGroup(groupId)
  })
  // The link goes whatever its target is. People stay in a workspace or billing group, which
  // becomes free for another group of the same name.
  await deleteLink(context, link)
}
