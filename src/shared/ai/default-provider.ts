import type { ProviderInfo } from '../agents/providers.ts'

/**
 * Providers to try if the user hasn't chosen one, in this order. If none of them is available, any server that has a
 * model is used.
 */
const AI_TEXT_DEFAULT_ORDER = [
  'claude-code',
  'codex',
  'antigravity',
  'cursor-agent',
  'ollama',
  'lmstudio',
] as const

/**
 * Returns the first model that can generate text. Models for search indexes can't; they have "embed" in their names.
 */
export const firstTextModel = (models: readonly string[]): string | undefined =>
  models.find((name) => !/embed/i.test(name))

/** Whether the provider can respond although the user hasn't chosen a model. */
export const canRespondWithoutModel = ({ models }: { models: readonly string[] }): boolean =>
  models.length === 0 || firstTextModel(models) !== undefined

/**
 * Returns the first of the preferred models that the provider can run, or else its first text model. Agent programs
 * accept any model name, but servers only accept the models that they list.
 */
export function selectModel(
  { kind, models }: Pick<ProviderInfo, 'kind' | 'models'>,
  preferredModels: readonly (string | undefined)[],
): string | undefined {
  const fits = (model: string | undefined) =>
    !!model && (kind !== 'openai-compatible' || models.includes(model))
  return preferredModels.find(fits) ?? firstTextModel(models)
}

/** Returns the provider to use if the user hasn't chosen one, or null if none is available. */
export function selectDefaultProvider<
  P extends { id: string; available: boolean; models: readonly string[] },
>(providers: readonly P[]): P | null {
  const ready = providers.filter((provider) => provider.available && canRespondWithoutModel(provider))
  for (const id of AI_TEXT_DEFAULT_ORDER) {
    const known = ready.find((provider) => provider.id === id)
    if (known) return known
  }
  return ready.find(({ models }) => models.length > 0) ?? null
}
