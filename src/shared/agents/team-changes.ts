import { DEFAULT_TEAM } from './default-team.ts'
import type { Team, TeamMember } from './team.ts'

/**
 * A team member with its origin: `default` for an unchanged built-in member and `override` for a changed one. Members
 * that the user created have no origin.
 */
export type MemberWithOrigin = TeamMember & { origin?: 'default' | 'override' }

export const EMPTY_TEAM: Team = { members: [], removed: [] }

/** Returns the built-in members with the user's changes, and then the members that the user created. */
export function listTeamMembers(
  { members, removed }: Team = EMPTY_TEAM,
  defaults: readonly TeamMember[] = DEFAULT_TEAM,
): MemberWithOrigin[] {
  const builtIn = defaults
    .filter(({ id }) => !removed.includes(id))
    .map((member): MemberWithOrigin => {
      const own = members.find(({ id }) => id === member.id)
      return own ? { ...own, origin: 'override' } : { ...structuredClone(member), origin: 'default' }
    })
  return [...builtIn, ...members.filter(({ id }) => !defaults.some((member) => member.id === id))]
}

const removeMemberById = (members: readonly TeamMember[], id: string) =>
  members.filter((member) => member.id !== id)

export function addOrReplaceMember(
  { members, removed }: Team,
  { origin: _, ...member }: MemberWithOrigin,
): Team {
  const isKnown = members.some(({ id }) => id === member.id)
  return {
    members: isKnown ? members.map((each) => (each.id === member.id ? member : each)) : [...members, member],
    removed: removed.filter((id) => id !== member.id),
  }
}

/**
 * Changes some fields of a team member. `member` may be outdated: all other fields keep the values that are stored now.
 */
export function changeMember(team: Team, member: MemberWithOrigin, fields: Partial<TeamMember>): Team {
  const now = listTeamMembers(team).find(({ id }) => id === member.id) ?? member
  return addOrReplaceMember(team, { ...now, ...fields })
}

/** Restores a built-in member's original settings. */
export const resetMember = ({ members, removed }: Team, id: string): Team => ({
  members: removeMemberById(members, id),
  removed,
})

export const removeMember = ({ members, removed }: Team, id: string): Team => ({
  members: removeMemberById(members, id),
  removed: DEFAULT_TEAM.some((member) => member.id === id) ? [...new Set([...removed, id])] : removed,
})
