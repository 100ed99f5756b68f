/*
 * Turns the tool groups denied to a team member into a list of tool names; a tool without a group
 * is never listed.
 */
import { REACH_TOOLS } from '../reach/tools.ts'
import { type TeamMember, toolGroupsDeniedTo } from '../team.ts'
import { TOOLS } from './index.ts'
import { SKILL_CHANGE_TOOLS } from './skills.ts'

export function listDeniedTools(member: Pick<TeamMember, 'tools'>): string[] {
  const others = toolGroupsDeniedTo(member).map(({ id }) => id)
  return [...TOOLS, ...SKILL_CHANGE_TOOLS, ...REACH_TOOLS]
    .filter(({ group }) => group && others.includes(group))
    .map(({ name }) => name)
}
