import type { ProviderInfo } from '../../../../../shared/agents/providers.ts'
import {
  type EffortOption,
  type ModelOption,
  modelOptions,
  type ResolvedNames,
} from '../../../../../shared/ai/model-menu.ts'

/** The entries of the menu that lists the models of all agents. */

/** Separates the agent's id from the model in the value of a menu entry. Neither of them contains a line break. */
const MODEL_SEPARATOR = '\n'
/** The menu value of the manager, which gives tasks to other agents. */
export const MANAGER_VALUE = '\nmanager'

export type ModelEntry = '-' | { value: string; label: string }

export const joinModelValue = (providerId: string, key = ''): string =>
  `${providerId}${MODEL_SEPARATOR}${key}`

export function splitModelValue(value: string): { providerId: string; key: string } {
  const at = value.indexOf(MODEL_SEPARATOR)
  return { providerId: value.slice(0, at), key: value.slice(at + MODEL_SEPARATOR.length) }
}

/** Returns the models of all available agents, with a separator between the agents. */
export function modelMenuEntries(providers: readonly ProviderInfo[], resolved: ResolvedNames): ModelEntry[] {
  return providers
    .filter(({ available }) => available)
    .flatMap((provider, i): ModelEntry[] => [
      ...(i > 0 ? (['-'] as const) : []),
      ...modelOptions(provider, resolved).map(({ key, label }) => ({
        value: joinModelValue(provider.id, key),
        label,
      })),
    ])
}

export const effortOptions = (option: ModelOption | undefined): { value: string; label: string }[] =>
  (option?.efforts ?? []).map(({ id, label }: EffortOption) => ({ value: id, label }))
