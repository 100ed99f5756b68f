import { type AiRoute, sanitizeRoute } from '../ai/settings.ts'
import { isObject } from '../json.ts'
import { DEFAULT_TEAM } from './default-team.ts'
import { toOneLine } from './one-line.ts'
import { TOOL_GROUP_IDS, TOOL_GROUPS, type ToolGroupId } from './tool-groups.ts'

/** An agent with a specific role and instructions, to which the manager agent can give tasks. */
export interface TeamMember {
  /** Identifies the member in messages, where it follows an "@". */
  id: string
  name: string
  role: string
  instructions: string
  /** Provider and model that run the member. Null means the general ones from the manager's settings. */
  route: AiRoute | null
  image: AiRoute | null
  skills: string[]
  /** Groups of tools that the member may use. Null means all tools. */
  tools: ToolGroupId[] | null
  enabled: boolean
}

export interface Team {
  members: TeamMember[]
  /** Ids of the built-in members that the user removed. */
  removed: string[]
}

export const TEAM_LIMITS = { members: 24, name: 40, role: 300, instructions: 8000, skills: 12 } as const

const MOST_ID = 64
/** Matches valid ids of members and skills, such as "post-designer". */
const MEMBER_ID_RE = /^[a-z0-9]+(?:-[a-z0-9]+)*$/
const isId = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= MOST_ID && MEMBER_ID_RE.test(value)

/** Returns a valid member, with long texts shortened. Returns null if the id or name is invalid. */
export function sanitizeMember(value: unknown): TeamMember | null {
  if (!isObject(value) || !isId(value.id)) return null
  const name = toOneLine(value.name, TEAM_LIMITS.name)
  if (!name) return null
  const { skills, tools, instructions } = value
  return {
    id: value.id,
    name,
    role: toOneLine(value.role, TEAM_LIMITS.role),
    instructions:
      typeof instructions === 'string' ? instructions.trim().slice(0, TEAM_LIMITS.instructions) : '',
    route: sanitizeRoute(value.route),
    image: sanitizeRoute(value.image),
    skills: Array.isArray(skills) ? [...new Set(skills.filter(isId))].slice(0, TEAM_LIMITS.skills) : [],
    tools: Array.isArray(tools) ? TOOL_GROUP_IDS.filter((id) => tools.includes(id)) : null,
    enabled: value.enabled !== false,
  }
}

export function sanitizeTeam(value: unknown): Team {
  const given = isObject(value) ? value : {}
  const members = new Map<string, TeamMember>()
  for (const one of Array.isArray(given.members) ? given.members : []) {
    const member = sanitizeMember(one)
    if (member && !members.has(member.id)) members.set(member.id, member)
    if (members.size === TEAM_LIMITS.members) break
  }
  const removed = Array.isArray(given.removed) ? given.removed : []
  return {
    members: [...members.values()],
    removed: DEFAULT_TEAM.map(({ id }) => id).filter((id) => removed.includes(id)),
  }
}

/** Lists the enabled members for the manager's prompt, one per line. Empty if there are none. */
export const describeTeamForManager = (team: readonly TeamMember[]): string =>
  team
    .filter(({ enabled }) => enabled)
    .map(({ id, name, role }) => `- ${id}: ${role || name}`)
    .join('\n')

export const toolGroupsDeniedTo = ({ tools }: Pick<TeamMember, 'tools'>) =>
  TOOL_GROUPS.filter(({ id }) => tools !== null && !tools.includes(id))

/** Returns the start of a member's prompt: its instructions, its skills and the tools that it can't use. */
export function createMemberPrompt(
  member: TeamMember,
  skills: readonly { name: string; instructions: string }[],
): string {
  const { name, instructions } = member
  const others = toolGroupsDeniedTo(member).map(({ label }) => label.toLowerCase())
  return [
    `[You are ${name}, a member of the owner's team.${instructions && `\n${instructions}`}]`,
    ...skills.map((skill) => `<skill name="${skill.name}">\n${skill.instructions}\n</skill>`),
    ...(others.length > 0
      ? [`[Not your job: ${others.join(', ')} — those tools aren't yours. Say so if the task needs them.]`]
      : []),
  ].join('\n\n')
}
