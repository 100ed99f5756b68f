import { managerNameOf } from '../../../../shared/agents/manager-settings.ts'
import { translatedMemberName } from '../../../../shared/agents/member-texts.ts'
import type { ProviderInfo } from '../../../../shared/agents/providers.ts'
import type { TeamMember } from '../../../../shared/agents/team.ts'
import type { AiRoute } from '../../../../shared/ai/settings.ts'
import { modeOf } from '../../controller/modes.ts'
import { chosenModel, usableProviders } from '../chats/agent-choice.ts'
import type { Responder } from '../chats/conversations.ts'
import type { Manager } from './manager.ts'
import { readSocialContext } from './social-context.ts'

/** The manager or team member that responds to a message in place of the agent chosen for the chat. */
export interface ChosenResponder {
  as: Responder
  /** The agent through which the manager or team member responds. By default, it is the one chosen for the chat. */
  provider?: ProviderInfo
  model?: string
  effort?: string
}

const availableProviderOf = (manager: Manager, route: AiRoute | null): ProviderInfo | undefined =>
  usableProviders(manager.parts.state.get()).find(({ id }) => id === route?.providerId)

/**
 * Returns the agent and model for a team member: the ones set for this member, or else the general ones. Returns null
 * if neither can run.
 */
function availableRouteOf(manager: Manager, { route }: Pick<TeamMember, 'route'>): AiRoute | null {
  return [route, manager.settings().general].find((each) => availableProviderOf(manager, each)) ?? null
}

/**
 * Whether the manager responds to the user's messages. In Social files, it does unless the user has chosen an agent
 * instead. In other files, it does only if the user has turned it on.
 */
function managerResponds(manager: Manager): boolean {
  const { ed, state } = manager.parts
  return modeOf(ed) === 'social' ? !state.get().socialDirect : manager.settings().enabled
}

/** Returns the team member that a message mentions, as in "@copywriter". */
const findMentionedMember = (manager: Manager, text: string): TeamMember | undefined => {
  const names = new Set([...text.matchAll(/(?:^|\s)@([a-z0-9-]+)/g)].map(([, name]) => name))
  return manager.team().find(({ id, enabled }) => enabled && names.has(id))
}

const resolveRoute = (manager: Manager, route: AiRoute | null) => {
  const provider = availableProviderOf(manager, route)
  // Agent programs have a default model, but servers must be told which model to use.
  const model =
    provider?.kind === 'openai-compatible'
      ? chosenModel(manager.parts.state.get(), provider, undefined, route)
      : route?.model
  return {
    ...(provider && { provider }),
    ...(model && { model }),
    ...(route?.effort && provider?.efforts?.includes(route.effort) && { effort: route.effort }),
  }
}

export async function chooseResponder(
  manager: Manager,
  text: string,
  chatId: string,
): Promise<ChosenResponder | null> {
  const named = findMentionedMember(manager, text)
  if (named) {
    const { origin: _, ...member } = named as TeamMember & { origin?: string }
    const found = resolveRoute(manager, availableRouteOf(manager, member))
    const sessionKey = `member:${member.id}:${found.provider?.id ?? ''}`
    return { ...found, as: { sessionKey, name: translatedMemberName(member), request: { member } } }
  }
  const provider = managerResponds(manager) ? manager.provider : undefined
  if (!provider) return null
  const [prompts, { MANAGER_TOOLS }] = await Promise.all([
    manager.abilities.loadPrompts!(),
    manager.abilities.tools!(),
  ])
  const settings = manager.settings()
  const social = manager.isSocial() ? await readSocialContext(manager.parts.ed) : undefined
  const context = manager.createPromptContext(chatId, social)
  const request = { role: 'manager', managerTools: MANAGER_TOOLS } as const
  const sessionKey = `manager:${provider.id}`
  const speaker = { sessionKey, name: managerNameOf(settings) }
  const found = resolveRoute(manager, settings.manager)
  // A model server doesn't remember the conversation, so send the full instructions with each request. That costs
  // little, because they hardly change and servers can cache them.
  if (provider.kind === 'openai-compatible')
    return {
      ...found,
      as: { ...speaker, request: { ...request, instructions: prompts.managerPrompt(context) } },
    }
  const opening = (goesOn: boolean) =>
    manager.needsFullInstructions(chatId, goesOn)
      ? prompts.managerPrompt(context)
      : prompts.managerReminder(context)
  return { ...found, as: { ...speaker, request, opening } }
}
