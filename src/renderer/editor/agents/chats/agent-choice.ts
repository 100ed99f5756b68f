/*
 * Resolves stored choices against the providers that are available right now, since a choice may
 * name one that has gone. Callers first get a provider from `activeProvider`, then pass it to
 * `chosenModel` and `chosenEffort`, which ignore choices made for another provider. Choices per
 * file and the resolved models live in device storage, while usage limits are merged into the
 * agents' state.
 */
import type { AgentChat } from '../../../../shared/agents/chats.ts'
import { canRespondWithoutModel, selectModel } from '../../../../shared/ai/default-provider.ts'
import { readDeviceObject, writeDeviceObject } from '../../../device-storage.ts'
import type { Store } from '../../controller/store.ts'
import type { ProviderInfo, UsageInfo } from './api.ts'
import type { AgentsState } from './state.ts'

/**
 * Determines the agent, model and effort for a chat: those chosen in the chat itself, or else in the file, or else in
 * the application.
 */

export interface AgentChoice {
  providerId: string
  model?: string
  effort?: string
}

const RESOLVED_KEY = 'quorix.agents.resolved'
const choiceKey = (file: string) => `quorix.agents.choice.${file}`

/**
 * Only `providerId` is checked here. A stored object without it counts as no choice, and `model`
 * and `effort` are passed on as they were stored.
 */
export const readChoice = (file: string): AgentChoice | null => {
  const choice: Partial<AgentChoice> = readDeviceObject(choiceKey(file))
  return typeof choice.providerId === 'string' ? (choice as AgentChoice) : null
}
export const saveChoice = (file: string, choice: AgentChoice): boolean =>
  writeDeviceObject(choiceKey(file), choice)
export const readResolvedModels = (): AgentsState['resolved'] =>
  readDeviceObject(RESOLVED_KEY) as AgentsState['resolved']
export const saveResolvedModels = (resolved: AgentsState['resolved']): boolean =>
  writeDeviceObject(RESOLVED_KEY, resolved)

type Known = Pick<AgentsState, 'providers' | 'settings'>

export const usableProviders = ({ providers }: Pick<AgentsState, 'providers'>): ProviderInfo[] =>
  providers.filter(({ available }) => available)

/**
 * Takes the first wanted provider that is usable. If the chat names an unavailable one, the file's
 * choice is tried next, then the application's. Returns undefined only if no provider is usable.
 */
export function activeProvider(
  state: Known,
  chat: AgentChat | undefined,
  fileChoice: AgentChoice | null,
): ProviderInfo | undefined {
  const can = usableProviders(state)
  const wanted = [chat?.providerId, fileChoice?.providerId, state.settings.providerId]
  for (const id of wanted) {
    const found = id && can.find((each) => each.id === id)
    if (found) return found
  }
  return can.find(canRespondWithoutModel) ?? can[0]
}

export function chosenModel(
  { settings }: Pick<AgentsState, 'settings'>,
  provider: ProviderInfo,
  chat: AgentChat | undefined,
  fileChoice: AgentChoice | null,
): string | undefined {
  const { id } = provider
  // A model belongs to one provider, so a chat's model counts only if the chat names this same
  // provider. `Object.hasOwn` keeps an id such as "constructor" from finding an inherited
  // property.
  return selectModel(provider, [
    chat?.providerId === id ? chat.model : undefined,
    fileChoice?.providerId === id ? fileChoice.model : undefined,
    Object.hasOwn(settings.models, id) ? settings.models[id] : undefined,
  ])
}

export function chosenEffort(
  { id, efforts }: ProviderInfo,
  chat: AgentChat | undefined,
  fileChoice: AgentChoice | null,
): string | undefined {
  const wanted = [
    chat?.providerId === id ? chat.effort : undefined,
    fileChoice?.providerId === id ? fileChoice.effort : undefined,
  ]
  // A provider without an `efforts` list accepts any effort. With the list low and high, a chat's
  // "max" is skipped and a file's "high" is used.
  return wanted.find((effort) => effort !== undefined && (efforts?.includes(effort) ?? true))
}

/** Merges new usage limits into the known ones. Limits that the new data doesn't contain stay as they were. */
export function mergeUsageLimits(previous: UsageInfo | null | undefined, latest: UsageInfo): UsageInfo {
  // The line break keeps the two parts apart: group "a" with label "bc" must not equal group "ab"
  // with label "c".
  const key = ({ label, group = '' }: UsageInfo['windows'][number]) => `${group}\n${label}`
  const told = new Set(latest.windows.map(key))
  return {
    ...latest,
    windows: [...(previous?.windows ?? []).filter((window) => !told.has(key(window))), ...latest.windows],
  }
}

/** Stores how much of the limits of the user's plan is used up. Agents report this during a response. */
export function storeUsageLimits(
  state: Store<Pick<AgentsState, 'usage'>>,
  providerId: string,
  limits: UsageInfo['windows'],
): void {
  const { usage } = state.get()
  const now = { providerId, windows: limits, at: Date.now() }
  // The spread keeps the limits of the other providers.
  state.set({ usage: { ...usage, [providerId]: mergeUsageLimits(usage[providerId], now) } })
}
