import { type AiRoute, cleanRoute } from '../ai/settings.ts'
import { isObject } from '../json.ts'
import { DEFAULT_TEAM } from './default-team.ts'
import { oneLine } from './one-line.ts'
import { TOOL_GROUP_IDS, TOOL_GROUPS, type ToolGroupId } from './tool-groups.ts'

/** An agent with one job. */
export interface TeamMember {
  /** Messages address it by this, after an at sign. */
  id: string
  name: string
  role: string
  instructions: string
  /** Null: whoever does general work. */
  route: AiRoute | null
  image: AiRoute | null
  skills: string[]
  /** Null: all tools. */
  tools: ToolGroupId[] | null
  enabled: boolean
}

export interface Team {
  members: TeamMember[]
  /** Ids of built-in members that the owner doesn't want. */
  removed: string[]
}

export const TEAM_LIMITS = { members: 24, name: 40, role: 300, instructions: 8000, skills: 12 } as const

const MOST_ID = 64
/** Members' and skills' names. */
const MEMBER_ID_RE = /^[a-z0-9]+(?:-[a-z0-9]+)*$/
const isId = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= MOST_ID && MEMBER_ID_RE.test(value)

/** Null for what can't be a member. */
export function cleanMember(value: unknown): TeamMember | null {
  if (!isObject(value) || !isId(value.id)) return null
  const name = oneLine(value.name, TEAM_LIMITS.name)
  if (!name) return null
  const { skills, tools, instructions } = value
  return {
    id: value.id,
    name,
    role: oneLine(value.role, TEAM_LIMITS.role),
    instructions:
      typeof instructions === 'string' ? instructions.trim().slice(0, TEAM_LIMITS.instructions) : '',
    route: cleanRoute(value.route),
    image: cleanRoute(value.image),
    skills: Array.isArray(skills) ? [...new Set(skills.filter(isId))].slice(0, TEAM_LIMITS.skills) : [],
    tools: Array.isArray(tools) ? TOOL_GROUP_IDS.filter((id) => tools.includes(id)) : null,
    enabled: value.enabled !== false,
  }
}

export function cleanTeam(value: unknown): Team {
  const given = isObject(value) ? value : {}
  const members = new Map<string, TeamMember>()
  for (const one of Array.isArray(given.members) ? given.members : []) {
    const member = cleanMember(one)
    if (member && !members.has(member.id)) members.set(member.id, member)
    if (members.size === TEAM_LIMITS.members) break
  }
  const removed = Array.isArray(given.removed) ? given.removed : []
  return {
    members: [...members.values()],
    removed: DEFAULT_TEAM.map(({ id }) => id).filter((id) => removed.includes(id)),
  }
}

/** As a manager reads them, who names members by their ids; empty when nobody is at work. */
export const teamLines = (team: readonly TeamMember[]): string =>
  team
    .filter(({ enabled }) => enabled)
    .map(({ id, name, role }) => `- ${id}: ${role || name}`)
    .join('\n')

export const groupsLeftOut = ({ tools }: Pick<TeamMember, 'tools'>) =>
  TOOL_GROUPS.filter(({ id }) => tools !== null && !tools.includes(id))

/** How a member's answer opens; the skills in the member's order. */
export function memberBrief(
  member: TeamMember,
  skills: readonly { name: string; instructions: string }[],
): string {
  const { name, instructions } = member
  const others = groupsLeftOut(member).map(({ label }) => label.toLowerCase())
  return [
    `[You are ${name}, a member of the owner's team.${instructions && `\n${instructions}`}]`,
    ...skills.map((skill) => `<skill name="${skill.name}">\n${skill.instructions}\n</skill>`),
    ...(others.length > 0
      ? [`[Not your job: ${others.join(', ')} — those tools aren't yours. Say so if the task needs them.]`]
      : []),
  ].join('\n\n')
}
