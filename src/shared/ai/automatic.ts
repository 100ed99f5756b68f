import type { ProviderInfo } from '../agents/providers.ts'

/** Who answers when nobody chose; after them any server that has a model. */
const AI_TEXT_DEFAULT_ORDER = [
  'claude-code',
  'codex',
  'antigravity',
  'cursor-agent',
  'ollama',
  'lmstudio',
] as const

/** What a provider takes by itself. Models that only index texts say so in their names, and can't answer. */
export const firstModel = (models: readonly string[]): string | undefined =>
  models.find((name) => !/embed/i.test(name))

/** Whether somebody answers who wasn't told a model. */
export const answersAlone = ({ models }: { models: readonly string[] }): boolean =>
  models.length === 0 || firstModel(models) !== undefined

/** The first wanted model that a provider can run: programs take any by its name, servers only what they have. */
export function modelFor(
  { kind, models }: Pick<ProviderInfo, 'kind' | 'models'>,
  wanted: readonly (string | undefined)[],
): string | undefined {
  const fits = (model: string | undefined) =>
    !!model && (kind !== 'openai-compatible' || models.includes(model))
  return wanted.find(fits) ?? firstModel(models)
}

/** Null when nobody is there. */
export function firstProvider<P extends { id: string; available: boolean; models: readonly string[] }>(
  providers: readonly P[],
): P | null {
  const ready = providers.filter((provider) => provider.available && answersAlone(provider))
  for (const id of AI_TEXT_DEFAULT_ORDER) {
    const known = ready.find((provider) => provider.id === id)
    if (known) return known
  }
  return ready.find(({ models }) => models.length > 0) ?? null
}
