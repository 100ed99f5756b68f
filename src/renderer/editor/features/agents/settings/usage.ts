import type { AgentChat } from '../../../../../shared/agents/chats.ts'
import type { UsageInfo } from '../../../../../shared/agents/providers.ts'
import type { UsageWindow } from '../../../../../shared/agents/turns.ts'
import { t, tp } from '../../../../../shared/i18n/index.ts'

/**
 * Calculates and describes how much of an agent's plan is used. A usage window is a limit for a period of time, such as
 * five hours or a week.
 */

/** Returns the usage windows that apply to a model. Some windows are only for a group of models. */
export const usageWindowsForModel = (
  usage: UsageInfo | null | undefined,
  model: string | undefined,
): UsageWindow[] =>
  (usage?.windows ?? []).filter(
    ({ group }) => !group || !model || model.toLowerCase().includes(group.toLowerCase().split(/\s/)[0]!),
  )

export const usedPercent = ({ usedPct }: Pick<UsageWindow, 'usedPct'>): number =>
  Math.min(100, Math.max(0, usedPct))

export type UsageLevel = 'none' | 'fine' | 'high' | 'full'
const HIGH_PERCENT = 75
const FULL_PERCENT = 95
export const usageLevel = ({ usedPct }: Pick<UsageWindow, 'usedPct'>): UsageLevel =>
  usedPct >= FULL_PERCENT ? 'full' : usedPct >= HIGH_PERCENT ? 'high' : 'fine'

export const usedLabel = ({ usedPct }: Pick<UsageWindow, 'usedPct'>): string =>
  t('{pct}% used', { pct: Math.round(usedPct) })

/** Returns the usage window with the highest percentage, or the first of several equal ones. */
export const mostUsedWindow = (windows: readonly UsageWindow[]): UsageWindow | undefined =>
  windows.reduce<UsageWindow | undefined>(
    (most, one) => (most && most.usedPct >= one.usedPct ? most : one),
    undefined,
  )

/**
 * Returns how many tokens an agent has used in these chats since a time in ms. Answers and tasks are counted
 * separately, because another agent may have done the tasks of an answer.
 */
export const countTokens = (chats: readonly AgentChat[], providerId: string, since = 0): number =>
  chats
    .flatMap(({ messages, tasks = [] }) => [
      ...messages.flatMap((message) => (message.role === 'assistant' ? message : [])),
      ...tasks.map(({ route, worker, ...task }) => ({ ...task, ...route, usage: worker?.usage })),
    ])
    .filter((work) => work.providerId === providerId && (work.endedAt ?? work.startedAt ?? 0) >= since)
    .reduce((sum, { usage }) => sum + (usage?.input ?? 0) + (usage?.output ?? 0), 0)

const MINUTE_MS = 60_000

export function resetLabel({ resetsAt, resetText }: UsageWindow, now: number): string | undefined {
  if (resetsAt === undefined) return resetText ? t('Resets {when}', { when: resetText }) : undefined
  const minutes = Math.max(0, Math.round((resetsAt - now) / MINUTE_MS))
  if (minutes < 60) return t('Resets in {n} min', { n: minutes })
  const hours = Math.floor(minutes / 60)
  if (hours >= 24) return tp(Math.round(hours / 24), 'Resets in {n} day', 'Resets in {n} days')
  const rest = minutes % 60
  return rest > 0 ? t('Resets in {h} h {m} min', { h: hours, m: rest }) : t('Resets in {h} h', { h: hours })
}
