/*
 * The agent is settled first: `activeProvider` picks one, and `modelOf` and `effortOf` then take
 * that provider and ignore values that were chosen for a different one. File choices and resolved
 * models are kept in the device's storage, while usage limits go through the store's state.
 */
import type { AgentChat } from '../../../../shared/agents/chats.ts'
import { canRespondWithoutModel, selectModel } from '../../../../shared/ai/automatic.ts'
import { readDeviceObject, writeDeviceObject } from '../../../kept.ts'
import type { Store } from '../../controller/store.ts'
import type { ProviderInfo, UsageInfo } from './api.ts'
import type { AgentsState } from './state.ts'

/** Finds the agent, model and effort to use: those of the chat, or else of the file, or else of the application. */

export interface Choice {
  providerId: string
  model?: string
  effort?: string
}

const RESOLVED_KEY = 'quorix.agents.resolved'
const choiceKey = (file: string) => `quorix.agents.choice.${file}`

/**
 * Only `providerId` is checked, so `model` and `effort` come back exactly as stored. Without a
 * string there, the file counts as having no choice.
 */
export const readChoice = (file: string): Choice | null => {
  const choice: Partial<Choice> = readDeviceObject(choiceKey(file))
  return typeof choice.providerId === 'string' ? (choice as Choice) : null
}
export const keepChoice = (file: string, choice: Choice): boolean =>
  writeDeviceObject(choiceKey(file), choice)
export const readResolved = (): AgentsState['resolved'] =>
  readDeviceObject(RESOLVED_KEY) as AgentsState['resolved']
export const keepResolved = (resolved: AgentsState['resolved']): boolean =>
  writeDeviceObject(RESOLVED_KEY, resolved)

type Known = Pick<AgentsState, 'providers' | 'settings'>

export const usable = ({ providers }: Pick<AgentsState, 'providers'>): ProviderInfo[] =>
  providers.filter(({ available }) => available)

export function activeProvider(
  state: Known,
  chat: AgentChat | undefined,
  choice: Choice | null,
): ProviderInfo | undefined {
  // Unavailable agents are dropped before the ids are compared, so a chat whose agent is
  // unavailable falls through to the file's agent, then to the one in the settings.
  const can = usable(state)
  const wanted = [chat?.providerId, choice?.providerId, state.settings.providerId]
  for (const id of wanted) {
    const found = id && can.find((each) => each.id === id)
    if (found) return found
  }
  // Reached if none of the wanted agents is available. The result is undefined only if there is no
  // available agent at all.
  return can.find(canRespondWithoutModel) ?? can[0]
}

export function modelOf(
  { settings }: Pick<AgentsState, 'settings'>,
  provider: ProviderInfo,
  chat: AgentChat | undefined,
  choice: Choice | null,
): string | undefined {
  const { id } = provider
  // A model name is passed on only if it was chosen for this provider. `Object.hasOwn` keeps an id
  // such as "constructor" from finding an inherited member.
  return selectModel(provider, [
    chat?.providerId === id ? chat.model : undefined,
    choice?.providerId === id ? choice.model : undefined,
    Object.hasOwn(settings.models, id) ? settings.models[id] : undefined,
  ])
}

export function effortOf(
  { id, efforts }: ProviderInfo,
  chat: AgentChat | undefined,
  choice: Choice | null,
): string | undefined {
  const wanted = [
    chat?.providerId === id ? chat.effort : undefined,
    choice?.providerId === id ? choice.effort : undefined,
  ]
  // A provider without an `efforts` list accepts any effort. With the list low and high, a chat's
  // "max" is skipped and the file's "high" is used.
  return wanted.find((effort) => effort !== undefined && (efforts?.includes(effort) ?? true))
}

/** Merges new usage limits into the known ones. Limits that the new data doesn't contain stay as they were. */
export function mergeUsage(old: UsageInfo | null | undefined, now: UsageInfo): UsageInfo {
  // A missing group counts as an empty one, so both forms give the same key.
  const key = ({ label, group = '' }: UsageInfo['windows'][number]) => `${group}\n${label}`
  const told = new Set(now.windows.map(key))
  return {
    ...now,
    windows: [...(old?.windows ?? []).filter((window) => !told.has(key(window))), ...now.windows],
  }
}

/** Stores how much of an agent's plan is used, as reported during a response. */
export function noteLimits(
  state: Store<Pick<AgentsState, 'usage'>>,
  providerId: string,
  limits: UsageInfo['windows'],
): void {
  const { usage } = state.get()
  // `mergeUsage` keeps older windows but takes the other fields from here, so `at` is the time of
  // the latest report, even for windows it didn't contain.
  const now = { providerId, windows: limits, at: Date.now() }
  state.set({ usage: { ...usage, [providerId]: mergeUsage(usage[providerId], now) } })
}
