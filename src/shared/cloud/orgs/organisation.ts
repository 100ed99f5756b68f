/**
 * Operations on the organisation itself and on its user groups, and changes that admins make to its teams.
 */
import {
  isAdmin,
  logEvent,
  namedEntity,
  nextRecordNumber,
  type OrgContext,
  orgEntity,
  personRefOf,
  refuse,
  requirePerson,
  updateMemberAndTeamCounts,
} from './org-context.ts'
import type { OrgGroup, OrgInfo, OrgTeam } from './records.ts'
import type { MemberChange } from './workspaces.ts'

/**
 * The matchers see the first bytes as text with one character per byte, so '\x89' stands for the
 * byte 0x89. The number is the least file size in bytes for that format. WebP needs 12 because its
 * second marker sits at characters 8 to 11, behind "RIFF" and four other bytes.
 */
const ICON_TYPES: readonly [type: string, length: number, matches: (head: string) => boolean][] = [
  ['image/png', 8, (head) => head.startsWith('\x89PNG')],
  ['image/jpeg', 3, (head) => head.startsWith('\xff\xd8\xff')],
  ['image/gif', 6, (head) => head.startsWith('GIF8')],
  ['image/webp', 12, (head) => head.startsWith('RIFF') && head.slice(8, 12) === 'WEBP'],
]

/** Detects the MIME type of an icon from its first bytes. Returns null if the format isn't supported. */
export function detectIconType(bytes: Uint8Array): string | null {
  const head = String.fromCharCode(...bytes.subarray(0, 12))
  // The size check rejects truncated files: five bytes starting with \x89PNG match the PNG marker
  // but are fewer than 8, so the result is null. Empty input matches no row either.
  return ICON_TYPES.find(([, length, matches]) => bytes.length >= length && matches(head))?.[0] ?? null
}

/**
 * btoa accepts only characters up to 0xFF, hence one character per byte. The loop avoids spreading
 * a whole image into the arguments of one call, which can exceed the engine's limit.
 */
function toDataUrl(bytes: Uint8Array, type: string): string {
  let text = ''
  for (const byte of bytes) text += String.fromCharCode(byte)
  return `data:${type};base64,${btoa(text)}`
}

export const createOrganisationOperations = (orgContext: OrgContext) => {
  const { org } = orgContext
  const groupOf = (id: string): OrgGroup =>
    org.groups.find((group) => group.id === id) ?? refuse('not-found', "This user group isn't there any more")

  const get = (_org: string): OrgInfo => {
    const me = requirePerson(orgContext, orgContext.me)
    // Works for workspaces and billing groups alike, since it needs only an id and a list of
    // admins.
    const mine = (list: readonly { id: string; admins: readonly { id: string }[] }[]) =>
      list.filter(({ admins }) => admins.some(({ id }) => id === me.id)).map(({ id }) => id)
    // Pending people are counted here too, unlike in the dashboard. With 10 people of whom 3 are
    // guests, the result shows 7 members and 3 guests.
    const guests = org.people.filter(({ role }) => role === 'guest').length
    return {
      id: org.id,
      name: org.name,
      iconUrl: org.iconUrl,
      role: me.role,
      seat: me.seat,
      workspaceId: me.workspaceId,
      createdAt: org.createdAt,
      workspaceAdminOf: mine(org.workspaces),
      billingGroupAdminOf: mine(org.billingGroups),
      counts: {
        members: org.people.length - guests,
        guests,
        teams: org.teams.filter(({ deletedAt }) => deletedAt === null).length,
      },
      settings: org.settings,
      governancePlus: org.governance.governancePlus,
      guestExpiresAt: me.guestExpiresAt ?? null,
    }
  }

  return {
    get,
    groups: (_org: string): OrgGroup[] => org.groups,

    createGroup(_org: string, input: { name: string; description?: string; userIds?: string[] }): OrgGroup {
      const name = input.name.trim()
      if (!name) refuse('invalid', 'A group needs a name')
      // Repeated ids collapse to one, so memberCount matches the number of distinct people.
      const members = [...new Set(input.userIds ?? [])].map((id) => personRefOf(orgContext, id))
      const group: OrgGroup = {
        id: `grp-n${nextRecordNumber(orgContext)}`,
        name,
        description: input.description ?? '',
        createdBy: orgContext.me,
        external: false,
        members,
        memberCount: members.length,
        canManage: true,
      }
      org.groups.push(group)
      logEvent(orgContext, 'user_group_create', namedEntity('user_group', group))
      return group
    },

    updateGroup(id: string, patch: { name?: string; description?: string }): OrgGroup {
      const group = groupOf(id)
      // A missing, blank or unchanged name leaves the group's name alone and logs nothing. A
      // description, in contrast, can be cleared with an empty string.
      const name = patch.name?.trim()
      if (name && name !== group.name) {
        group.name = name
        logEvent(orgContext, 'user_group_rename', namedEntity('user_group', group))
      }
      if (patch.description !== undefined) group.description = patch.description
      return group
    },

    setGroupMembers(id: string, { add = [], remove = [] }: MemberChange): OrgGroup {
      const group = groupOf(id)
      const held = new Set(group.members.map((member) => member.id))
      // Skips people who are in the group already and resolves the rest before the group changes.
      const come = [...new Set(add)]
        .filter((user) => !held.has(user))
        .map((user) => personRefOf(orgContext, user))
      for (const member of come) {
        group.members.push(member)
        logEvent(orgContext, 'user_group_member_add', namedEntity('user_group', group), {
          user_id: member.id,
        })
      }
      // Removal runs after adding, so an id in both lists ends up outside the group.
      for (const user of remove) {
        group.members = group.members.filter((member) => member.id !== user)
        logEvent(orgContext, 'user_group_member_remove', namedEntity('user_group', group), { user_id: user })
      }
      // memberCount is stored separately from the list and must be set again after each change.
      // Three members plus one new one minus one removed gives 3.
      group.memberCount = group.members.length
      return group
    },

    deleteGroup(id: string): void {
      const group = groupOf(id)
      // Compares by object identity. The local reference keeps the group available for the log
      // entry after it has left the list.
      org.groups = org.groups.filter((one) => one !== group)
      logEvent(orgContext, 'user_group_delete', namedEntity('user_group', group))
    },

    setIcon(id: string, bytes: Uint8Array): OrgInfo {
      const type =
        detectIconType(bytes) ??
        refuse('invalid', 'Only PNG, JPEG, WebP and GIF images can be used as an icon')
      // The icon is stored inline in the organisation's record, and base64 makes it about a third
      // larger: 3,000 bytes become 4,000 characters plus the prefix.
      org.iconUrl = toDataUrl(bytes, type)
      logEvent(orgContext, 'org_icon_change', orgEntity(orgContext))
      return get(id)
    },
  }
}

export const createTeamOperations = (orgContext: OrgContext) => ({
  update(id: string, patch: Partial<OrgTeam>): OrgTeam {
    const team =
      orgContext.org.teams.find((one) => one.id === id) ??
      refuse('not-found', "This team isn't there any more")
    if (!isAdmin(orgContext)) refuse('forbidden', 'Only admins can change this')
    // Must run before the patch is applied, because afterwards the old and new visibility would be
    // equal and no change would be logged.
    if (patch.visibility && patch.visibility !== team.visibility) {
      const details = { to: patch.visibility }
      logEvent(orgContext, 'team_sharing_audience_control_change', namedEntity('team', team), details, id)
    }
    // The id comes last so that a patch can't change it. Object.assign also copies keys whose
    // value is undefined, so callers should leave out fields that they don't want to touch.
    Object.assign(team, patch, { id })
    updateMemberAndTeamCounts(orgContext)
    return team
  },

  restore(id: string): OrgTeam {
    // Finds only deleted teams. Restoring a team that is still live is refused as not found.
    const team =
      orgContext.org.teams.find((one) => one.id === id && one.deletedAt !== null) ??
      refuse('not-found', "This team isn't there any more")
    if (!isAdmin(orgContext)) refuse('forbidden', 'Only admins can change this')
    team.deletedAt = null
    logEvent(orgContext, 'team_restore', namedEntity('team', team), {}, id)
    updateMemberAndTeamCounts(orgContext)
    return team
  },
})
