import { TOOLS } from '../../../../shared/design/tools.ts'
import { t } from '../../../../shared/i18n/index.ts'
import type { IconName } from '../../../design/index.ts'
import type { ActionItem } from '../../menus/index.ts'
import { AI_ROW_BY_ID } from './ai-rows.ts'
import { type Frecency, frecencyScore } from './frecency.ts'
import { matchScore } from './matching.ts'
import type { PluginRow } from './plugin-rows.ts'
import { POPULAR_ACTIONS, synonymsOf } from './synonyms.ts'

export interface ActionRow {
  /**
   * Identifies the row. The action's id wouldn't be unique, because a recent action can have a second row in another
   * section.
   */
  key: string
  label: string
  /** The heading of the section that contains the row, or empty if it has none. */
  section: string
  shortcut?: string
  icon?: IconName
  disabled?: boolean
  /** Runs the action. Returns whether it could run. */
  run(): boolean
  ai?: boolean
  /** Whether the action switches a setting on or off. The menu then stays open for a moment to show the new state. */
  checkable?: boolean
  plugin?: PluginRow
}

interface Options {
  /** Whether to list all actions, the most popular ones first, if nothing is typed. */
  all?: boolean
  /** The current time in ms since 1970. */
  now?: number
  frecency: Frecency
}

const popularity = (id: string): number => {
  const at = POPULAR_ACTIONS.indexOf(id)
  return at < 0 ? 0 : POPULAR_ACTIONS.length - at
}

/**
 * Returns the rank of an action in the search results. Actions that can't run now come after available actions, unless
 * they match much better. An AI action comes after an equally good match without AI.
 */
const rankScore = (match: number, enabled: boolean, frecency: number, ai: boolean): number =>
  match + (enabled ? 0.2 : 0) + 0.3 * frecency - (ai ? 0.002 : 0)

const toolIcon = (id: string) => TOOLS[id.replace(/^tool\./, '') as keyof typeof TOOLS]?.icon

function toActionRow(item: ActionItem, section: string, run: (id: string) => boolean): ActionRow {
  const { id, label, shortcut, disabled, checked } = item
  const icon =
    AI_ROW_BY_ID.get(id)?.icon ?? (id.startsWith('tool.') ? toolIcon(id) : checked ? '16.check' : undefined)
  return {
    key: `${section}:${id}`,
    label: t(label),
    section: t(section),
    shortcut,
    disabled,
    ...(icon ? { icon: icon as IconName } : {}),
    run: () => run(id),
    ai: AI_ROW_BY_ID.has(id),
    checkable: checked !== undefined,
  }
}

/**
 * Returns the rows for a search text. If the text is empty, returns recent actions and AI actions, or all actions if
 * `all` is set. `run` runs the action with an id and returns whether it could run.
 */
export function actionRows(
  items: readonly ActionItem[],
  query: string,
  recents: readonly string[],
  run: (id: string) => boolean,
  { all = false, now = Date.now(), frecency }: Options,
): ActionRow[] {
  if (!query.trim()) {
    if (all) {
      const usual = items.toSorted((a, b) => popularity(b.id) - popularity(a.id))
      return usual.map((item) => ({ ...toActionRow(item, item.section, run), section: '' }))
    }
    const byId = new Map(items.map((item) => [item.id, item]))
    return [
      ...recents.flatMap((id) => byId.get(id) ?? []).map((item) => toActionRow(item, 'Recents', run)),
      ...items.filter(({ id }) => AI_ROW_BY_ID.has(id)).map((item) => toActionRow(item, item.section, run)),
    ]
  }
  const sections = new Map<string, { row: ActionRow; rank: number }[]>()
  for (const item of items) {
    const label = t(item.label)
    const alternates = [...(label === item.label ? [] : [item.label]), ...synonymsOf(item.id)]
    const match = matchScore(query, label, alternates)
    if (match === 0) continue
    const row = toActionRow(item, item.section, run)
    const often = frecencyScore(frecency, item.label, now)
    const rank = rankScore(match, !item.disabled, often, row.ai === true)
    const found = sections.get(item.section)
    if (found) found.push({ row, rank })
    else sections.set(item.section, [{ row, rank }])
  }
  const best = (found: readonly { rank: number }[]) => Math.max(...found.map(({ rank }) => rank))
  return [...sections.values()]
    .sort((a, b) => best(b) - best(a))
    .flatMap((found) =>
      found
        .sort((a, b) => Number(a.row.disabled ?? false) - Number(b.row.disabled ?? false) || b.rank - a.rank)
        .map(({ row }) => row),
    )
}
