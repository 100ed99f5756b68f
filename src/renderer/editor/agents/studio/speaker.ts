import { managerName } from '../../../../shared/agents/manager.ts'
import { memberName } from '../../../../shared/agents/member-words.ts'
import type { ProviderInfo } from '../../../../shared/agents/providers.ts'
import type { TeamMember } from '../../../../shared/agents/team.ts'
import type { AiRoute } from '../../../../shared/ai/settings.ts'
import { modeOf } from '../../controller/modes.ts'
import { modelOf, usable } from '../chats/choice.ts'
import type { Speaker } from '../chats/talk.ts'
import type { Manager } from './manager.ts'
import { socialContext } from './social.ts'

/** Who answers a message in place of the agent that was picked for the chat. */
export interface Speaking {
  as: Speaker
  /** None: the picked one. */
  provider?: ProviderInfo
  model?: string
  effort?: string
}

const providerOf = (manager: Manager, route: AiRoute | null): ProviderInfo | undefined =>
  usable(manager.parts.state.get()).find(({ id }) => id === route?.providerId)

/** What a member's own answers run on; none: the picked agent does. */
function memberRoute(manager: Manager, { route }: Pick<TeamMember, 'route'>): AiRoute | null {
  return [route, manager.settings().general].find((each) => providerOf(manager, each)) ?? null
}

/** On boards of posts the manager answers unless somebody picked an agent, elsewhere once it was picked itself. */
function isManaging(manager: Manager): boolean {
  const { ed, state } = manager.parts
  return modeOf(ed) === 'social' ? !state.get().socialDirect : manager.settings().enabled
}

/** Whom a message names after an at sign. */
const addressed = (manager: Manager, text: string): TeamMember | undefined => {
  const names = new Set([...text.matchAll(/(?:^|\s)@([a-z0-9-]+)/g)].map(([, name]) => name))
  return manager.team().find(({ id, enabled }) => enabled && names.has(id))
}

const routed = (manager: Manager, route: AiRoute | null) => {
  const provider = providerOf(manager, route)
  // programs have a model of their own, servers want to be told
  const model =
    provider?.kind === 'openai-compatible'
      ? modelOf(manager.parts.state.get(), provider, undefined, route)
      : route?.model
  return {
    ...(provider && { provider }),
    ...(model && { model }),
    ...(route?.effort && provider?.efforts?.includes(route.effort) && { effort: route.effort }),
  }
}

export async function speakerOf(manager: Manager, text: string, chatId: string): Promise<Speaking | null> {
  const named = addressed(manager, text)
  if (named) {
    const { origin: _, ...member } = named as TeamMember & { origin?: string }
    const found = routed(manager, memberRoute(manager, member))
    const sessionKey = `member:${member.id}:${found.provider?.id ?? ''}`
    return { ...found, as: { sessionKey, name: memberName(member), request: { member } } }
  }
  const provider = isManaging(manager) ? manager.provider : undefined
  if (!provider) return null
  const [prompts, { MANAGER_TOOLS }] = await Promise.all([
    manager.abilities.prompts!(),
    manager.abilities.tools!(),
  ])
  const settings = manager.settings()
  const social = manager.isSocial() ? await socialContext(manager.parts.ed) : undefined
  const context = manager.context(chatId, social)
  const request = { role: 'manager', managerTools: MANAGER_TOOLS } as const
  const sessionKey = `manager:${provider.id}`
  const speaker = { sessionKey, name: managerName(settings) }
  const found = routed(manager, settings.manager)
  // a model server remembers nothing: what always stands there costs it little
  if (provider.kind === 'openai-compatible')
    return {
      ...found,
      as: { ...speaker, request: { ...request, instructions: prompts.managerPrompt(context) } },
    }
  const opening = (goesOn: boolean) =>
    manager.tellAnew(chatId, goesOn) ? prompts.managerPrompt(context) : prompts.managerReminder(context)
  return { ...found, as: { ...speaker, request, opening } }
}
