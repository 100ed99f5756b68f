import type { ProviderInfo } from '../../../../../shared/agents/providers.ts'
import {
  type EffortOption,
  type ModelOption,
  modelOptions,
  type ResolvedNames,
} from '../../../../../shared/ai/model-menu.ts'

/** One menu of all agents' models. */

/** Stands between an agent's id and a model; neither holds it. */
const MODEL_SEP = '\n'
export const MANAGER_VALUE = '\nmanager'

export type ModelEntry = '-' | { value: string; label: string }

export const modelValue = (providerId: string, key = ''): string => `${providerId}${MODEL_SEP}${key}`

export function splitModelValue(value: string): { providerId: string; key: string } {
  const at = value.indexOf(MODEL_SEP)
  return { providerId: value.slice(0, at), key: value.slice(at + MODEL_SEP.length) }
}

/** Of those who can answer; a line stands between one agent's models and the next one's. */
export function modelMenu(providers: readonly ProviderInfo[], resolved: ResolvedNames): ModelEntry[] {
  return providers
    .filter(({ available }) => available)
    .flatMap((provider, i): ModelEntry[] => [
      ...(i > 0 ? (['-'] as const) : []),
      ...modelOptions(provider, resolved).map(({ key, label }) => ({
        value: modelValue(provider.id, key),
        label,
      })),
    ])
}

export const effortMenu = (option: ModelOption | undefined): { value: string; label: string }[] =>
  (option?.efforts ?? []).map(({ id, label }: EffortOption) => ({ value: id, label }))
