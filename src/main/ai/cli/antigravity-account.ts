/*
 * Reads what the Antigravity program prints about its models, account and usage. The list of
 * models also serves as the check for a signed-in user: if the program lists at least one, the
 * account's address is then looked up in its log files. Output that can't be understood leads to
 * null or to a signed-out state, not to an exception.
 */
import { join } from 'node:path'
import type { AuthState } from '../../../shared/agents/providers.ts'
import type { UsageWindow } from '../../../shared/agents/turns.ts'
import { t } from '../../../shared/i18n/index.ts'
import { isObject } from '../../../shared/json.ts'
import { objectsIn, textOrEmpty } from './parsing.ts'
import type { AuthEnv, RunResult } from './spec.ts'

const MOST_DETAIL = 200
/** Number of log files in which to search for the signed-in user, starting with the newest. */
const LOGS_READ = 4
/**
 * The first group is the address. A full stop after it isn't included, because each dot must be
 * followed by more of the domain.
 */
const SIGNED_IN = /(?:authenticated successfully as |applyAuthResult: email=)([\w.+-]+@[\w-]+(?:\.[\w-]+)+)/

/**
 * Parses the list of models, with "id<tab>name" in each line. The preferred model comes first. Null if there are none.
 */
export function parseAntigravityModels(
  stdout: string,
  preferredModel: string,
): { models: string[]; labels: Record<string, string> } | null {
  const found = stdout.split('\n').flatMap((line): [string, string][] => {
    const [slug = '', label] = line.split('\t').map((part) => part.trim())
    // Headings and notices are dropped here, because they have no tab or their first column isn't
    // a plain id.
    return label !== undefined && /^[\w.-]+$/.test(slug) ? [[slug, label]] : []
  })
  if (found.length === 0) return null
  const slugs = found.map(([slug]) => slug)
  const first = slugs.includes(preferredModel) ? preferredModel : slugs[0]!
  return { models: [first, ...slugs.filter((slug) => slug !== first)], labels: Object.fromEntries(found) }
}

export async function parseAntigravityStatus(
  result: RunResult,
  env: AuthEnv,
  logFolder: string,
): Promise<AuthState> {
  // An exit code of 0 isn't enough, because the program must also have listed a model. The order
  // doesn't matter here, so no model is preferred.
  if (result.code === 0 && parseAntigravityModels(result.stdout, '')) {
    const account = await findAccountInLogs(env, logFolder)
    return { state: 'connected', ...(account && { account }), plan: t('Google account') }
  }
  // The last line that isn't empty or a progress message is the likeliest to name the cause.
  const detail = result.stderr
    .split('\n')
    .map((line) => line.trim())
    .findLast((line) => line && !/^fetching available models/i.test(line))
    ?.slice(0, MOST_DETAIL)
  return { state: 'signed-out', ...(detail && { detail }) }
}

async function findAccountInLogs(
  { list, readFile }: AuthEnv,
  logFolder: string,
): Promise<string | undefined> {
  // Listing is optional and may fail. Both cases count as no logs, so the user stays connected,
  // just without an address.
  const names = (await list?.(logFolder).catch(() => [])) ?? []
  // Sorting by name gives the newest first only as long as the names contain the time in a form
  // that sorts as text.
  const newest = names
    .filter((name) => /^cli-.*\.log$/.test(name))
    .sort()
    .reverse()
    .slice(0, LOGS_READ)
  for (const name of newest) {
    const account = SIGNED_IN.exec((await readFile(join(logFolder, name))) ?? '')?.[1]
    if (account) return account
  }
  return undefined
}

const LABELS: Readonly<Record<string, string>> = { '5h': '5-hour limit', weekly: 'Weekly limit' }

export function parseAntigravityUsage({ stdout }: RunResult): UsageWindow[] | null {
  let answer: unknown
  try {
    answer = JSON.parse(stdout)
  } catch {
    return null
  }
  // Other valid JSON, such as the answer to a different command, is refused here.
  if (!isObject(answer) || !isObject(answer.command) || answer.command.name !== 'usage') return null
  const groups = objectsIn(isObject(answer.data) ? answer.data.groups : null)
  const windows = groups.flatMap(({ name: group, buckets }) =>
    objectsIn(buckets).flatMap(
      ({ remaining_fraction: left, window, name, reset_time: reset }): UsageWindow[] => {
        if (typeof left !== 'number') return []
        // Checks own keys only, so that a window named "constructor" doesn't find an inherited
        // property.
        const known = Object.hasOwn(LABELS, textOrEmpty(window)) ? LABELS[textOrEmpty(window)] : undefined
        const resetsAt = Date.parse(textOrEmpty(reset))
        // Fractions outside 0 to 1 are clamped. The share used is then rounded to one decimal:
        // 0.3334 left gives 66.7.
        const used = 1 - Math.min(1, Math.max(0, left))
        return [
          {
            label: known ?? (textOrEmpty(name) || 'Limit'),
            usedPct: Math.round(used * 1000) / 10,
            ...(textOrEmpty(group) && { group: textOrEmpty(group) }),
            ...(Number.isFinite(resetsAt) && { resetsAt }),
          },
        ]
      },
    ),
  )
  return windows.length > 0 ? windows : null
}
