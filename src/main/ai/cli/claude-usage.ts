/*
 * Reads usage limits from two sources into the same list of windows: the data that arrives during
 * a response, and the text that the `/usage` command prints. The first gives the reset as a time
 * in milliseconds, the second only as words. Finding nothing gives an empty list in the first case
 * and null in the second.
 */
import type { UsageWindow } from '../../../shared/agents/turns.ts'
import { isObject } from '../../../shared/json.ts'
import { textOrEmpty } from './parsing.ts'
import type { RunResult } from './spec.ts'

const WINDOW_LABEL: Readonly<Record<string, string>> = {
  five_hour: 'Current session',
  seven_day: 'Current week',
}

/**
 * `seven_day_opus` becomes "Current week opus". `Object.hasOwn` keeps a name like `constructor`
 * from finding an inherited property.
 */
const limitLabel = (name: string) =>
  Object.hasOwn(WINDOW_LABEL, name)
    ? WINDOW_LABEL[name]!
    : `Current ${name
        .replace(/^seven_day_?/, 'week ')
        .replaceAll('_', ' ')
        .trim()}`

/** Converts the usage limits that the program reports during a response. */
export function parseClaudeRateLimits(info: unknown): UsageWindow[] {
  const windows = isObject(info) && isObject(info.unifiedWindows) ? info.unifiedWindows : {}
  return Object.entries(windows).flatMap(([name, window]) => {
    if (!isObject(window) || typeof window.utilization !== 'number') return []
    const { utilization, resetsAt } = window
    // Use arrives as a fraction and is rounded to one decimal: 0.4215 becomes 421.5, then 422,
    // then 42.2. Reset times change from seconds to milliseconds.
    return [
      {
        label: limitLabel(name),
        usedPct: Math.round(utilization * 1000) / 10,
        ...(typeof resetsAt === 'number' && { resetsAt: resetsAt * 1000 }),
      },
    ]
  })
}

const USED = /^\s*([^:]{2,60}):\s*(\d{1,3}(?:\.\d+)?)\s*%\s*used(?:\s*·\s*resets\s+(.+?))?\s*$/i

/** Parses the usage limits from the output of the program's usage command. */
export function parseClaudeUsage({ stdout }: RunResult): UsageWindow[] | null {
  let answer: unknown
  try {
    answer = JSON.parse(stdout)
  } catch {
    return null
  }
  if (!isObject(answer) || answer.local_command !== 'usage' || answer.is_error) return null
  const windows = textOrEmpty(answer.result)
    .split('\n')
    .flatMap((line): UsageWindow[] => {
      // A line that doesn't match gives an empty list, so `label` is undefined and the line is
      // skipped.
      const [, label, used, reset] = USED.exec(line) ?? []
      if (label === undefined) return []
      const resetText = reset?.replace(/\s*\([^)]*\)$/, '')
      return [{ label: label.trim(), usedPct: Math.min(100, Number(used)), ...(resetText && { resetText }) }]
    })
  return windows.length > 0 ? windows : null
}
