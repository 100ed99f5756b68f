import { TOOL_BY_NAME } from '../../../../shared/agents/tools/index.ts'
import type { AgentTurnRequest, TokenUsage } from '../../../../shared/agents/turns.ts'
import { creditsFor } from '../../../../shared/ai/actions.ts'
import { addDefaultSkills, extractInvokedSkill, type SkillRecord } from '../../../../shared/ai/skills.ts'
import type { AiRepository } from '../../../../shared/store/index.ts'
import type { ProviderInfo } from './api.ts'

/** The part of the store that keeps usage records of AI and the user's skills; null without a store. */
export type AiUsageStore = Pick<AiRepository, 'record' | 'skills' | 'defaultSkillsOff'> | null

export const addTokens = (sum: TokenUsage | undefined, more: TokenUsage): TokenUsage => ({
  input: (sum?.input ?? 0) + more.input,
  output: (sum?.output ?? 0) + more.output,
})

/** Records how many tokens a response used. This runs in the background, and errors are ignored. */
export function recordResponseUsage(
  usageStore: AiUsageStore,
  { providerId, model }: { providerId: string; model?: string },
  usage: TokenUsage | undefined,
  { fileKey, provider, ok }: { fileKey: string | null; provider?: ProviderInfo; ok: boolean },
): void {
  if (!usageStore || !usage || usage.input + usage.output === 0) return
  const local = provider?.kind === 'openai-compatible' && /localhost|127\.0\.0\.1/.test(provider.detail ?? '')
  usageStore
    .record({
      action: 'agent',
      providerId,
      ...(model && { model }),
      ...usage,
      images: 0,
      credits: creditsFor('agent', usage),
      fileKey,
      orgId: null,
      local,
      ok,
    })
    .catch(() => {})
}

/**
 * Returns the prompt for a message, the skill that the user has called in it with "/name", and the skills that the
 * agent may load itself.
 */
export async function resolveSkills(
  skillStore: AiUsageStore,
  message: string,
): Promise<Pick<AgentTurnRequest, 'prompt' | 'skills' | 'skill'>> {
  if (!skillStore) return { prompt: message, skills: [] }
  const { DEFAULT_SKILLS } = await import('../../../../shared/agents/skills/index.ts')
  const known: SkillRecord[] = await Promise.all([skillStore.skills(), skillStore.defaultSkillsOff()]).then(
    ([own, off]) => addDefaultSkills(own, off, DEFAULT_SKILLS),
    () => addDefaultSkills([], [], DEFAULT_SKILLS),
  )
  const run = extractInvokedSkill(message, known)
  // If the agent has no tool for loading skills, their names would only mislead it.
  const offered = TOOL_BY_NAME.has('get_skill') ? known.filter(({ enabled }) => enabled) : []
  return {
    prompt: run?.prompt ?? message,
    skills: offered.map(({ name, description }) => ({ name, description })),
    ...(run && { skill: { name: run.skill.name, instructions: run.skill.instructions } }),
  }
}
