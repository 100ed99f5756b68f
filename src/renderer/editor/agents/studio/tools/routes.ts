import type { StudioTask } from '../../../../../shared/agents/chats.ts'
import type { ProviderInfo } from '../../../../../shared/agents/providers.ts'
import type { TeamMember } from '../../../../../shared/agents/team.ts'
import type { AiRoute } from '../../../../../shared/ai/settings.ts'
import { t } from '../../../../../shared/i18n/index.ts'
import type { ManagerEnv } from '../manager-env.ts'

/** Chooses the agent and model for a task. */

type Agents = Pick<ManagerEnv, 'providers' | 'settings'>

/** Returns the agent with this id, or the reason why the manager can't give it work. */
export function findUsableAgentOrReason({ providers, settings }: Agents, id: string): ProviderInfo | string {
  const provider = providers().find((each) => each.id === id)
  if (!provider) return t('No agent “{id}” on this computer.', { id })
  if (!provider.available) return t("{agent} isn't connected (Agent settings).", { agent: provider.label })
  const { allowed } = settings()
  return allowed.length === 0 || allowed.includes(id)
    ? provider
    : t("{agent} isn't among the agents the manager may use (Agent settings › Manager).", {
        agent: provider.label,
      })
}

export function requireUsableAgent(env: Agents, id: string): ProviderInfo {
  const agent = findUsableAgentOrReason(env, id)
  if (typeof agent === 'string') throw new Error(agent)
  return agent
}

/**
 * Returns the agent and model for a team member's task: the member's own if they can run, or else those for general
 * work.
 */
export function chooseRoute(env: Agents, member?: Pick<TeamMember, 'route'>): AiRoute {
  const { route = null } = member ?? {}
  return route && typeof findUsableAgentOrReason(env, route.providerId) !== 'string'
    ? route
    : env.settings().general
}

export const findTeamMember = ({ team }: Pick<ManagerEnv, 'team'>, id: unknown): TeamMember | undefined =>
  team().find((member) => member.enabled && member.id === id)

/** Id of the team member who designs posts. */
export const POST_DESIGNER_ID = 'post-designer'
/** Id of the team member who animates posts. */
export const REELS_MAKER_ID = 'reels-maker'

export const createId = (): string => crypto.randomUUID()

/** Returns a new task that belongs to the manager's current response. */
export const createTask = (
  { chatId, messageId }: Pick<ManagerEnv, 'chatId' | 'messageId'>,
  fields: Pick<StudioTask, 'kind' | 'title' | 'route'> & Partial<StudioTask>,
): Omit<StudioTask, 'state'> => ({ id: createId(), chatId, messageId, ...fields })
