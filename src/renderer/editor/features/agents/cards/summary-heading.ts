import { t, tp } from '../../../../../shared/i18n/index.ts'
import { durationLabel } from '../steps/labels.ts'
import type { RunProgress } from '../steps/progress.ts'

/** Returns the time between `from` and `to` as text. Empty if one of them is missing or `to` is earlier than `from`. */
export const durationBetween = (from: number | undefined, to: number | undefined): string =>
  from !== undefined && to !== undefined && to >= from ? durationLabel(Math.floor((to - from) / 1000)) : ''

/**
 * Returns the heading of the summary: which agents are working or have finished, and how long it took. `onlyAgentName`
 * is the name of the agent that has the only running task.
 */
export function summaryHeading(
  progress: RunProgress,
  agentName: string,
  onlyAgentName: string,
): { title: string; rest: string } {
  const { live, manager, rows, outcome, waiting, startedAt, endedAt } = progress
  const isAlone = !manager || rows.length === 0
  if (live) {
    const rest = waiting > 0 ? t('{n} waiting for approval', { n: waiting }) : ''
    const count = rows.filter((row) => row.live).length
    if (isAlone || count === 0) return { title: t('{name} is working', { name: agentName }), rest }
    if (count === 1) return { title: t('{name} is working', { name: onlyAgentName || agentName }), rest }
    return { title: tp(count, '{n} agent working', '{n} agents working'), rest }
  }
  const rest = durationBetween(startedAt, endedAt)
  if (isAlone) {
    if (outcome === 'stopped') return { title: t('Stopped'), rest }
    if (outcome === 'error') return { title: t('Failed'), rest }
    return { title: t('{name} finished', { name: agentName }), rest }
  }
  const done = rows.filter(({ state }) => state === 'done').length
  const others = rows.length - done
  const finished = tp(done, '{n} agent finished', '{n} agents finished')
  return { title: others > 0 ? `${finished}, ${t('{n} stopped', { n: others })}` : finished, rest }
}
