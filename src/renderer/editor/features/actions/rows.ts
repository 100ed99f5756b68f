import { TOOLS } from '../../../../shared/design/tools.ts'
import { t } from '../../../../shared/i18n/index.ts'
import type { IconName } from '../../../design/index.ts'
import type { ActionItem } from '../../menus/index.ts'
import { AI_ROW_BY_ID } from './ai-rows.ts'
import { type Frecency, frecencyOf } from './frecency.ts'
import { matchScore } from './matching.ts'
import type { PluginRow } from './plugin-rows.ts'
import { POPULAR, synonymsOf } from './synonyms.ts'

/** A line of the Actions menu. */
export interface ActionRow {
  /** Unique in the list. */
  key: string
  label: string
  /** The heading it stands under; none when empty. */
  section: string
  shortcut?: string
  icon?: IconName
  disabled?: boolean
  /** True when something ran. */
  run(): boolean
  ai?: boolean
  /** It switches something: the menu stays until the new state was seen. */
  checkable?: boolean
  plugin?: PluginRow
}

interface Options {
  /** Everything there is, the usual ones first. */
  all?: boolean
  /** ms since 1970 */
  now?: number
  frecency: Frecency
}

const popularity = (id: string): number => {
  const at = POPULAR.indexOf(id)
  return at < 0 ? 0 : POPULAR.length - at
}

/** An action that can't run now comes after one that can, unless it fits much better; AI's after what fits as well. */
const rankScore = (match: number, enabled: boolean, frecency: number, ai: boolean): number =>
  match + (enabled ? 0.2 : 0) + 0.3 * frecency - (ai ? 0.002 : 0)

const toolIcon = (id: string) => TOOLS[id.replace(/^tool\./, '') as keyof typeof TOOLS]?.icon

function rowOf(item: ActionItem, section: string, run: (id: string) => boolean): ActionRow {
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

/** The commands for what was typed; `run` says whether the action of an id ran. */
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
      return usual.map((item) => ({ ...rowOf(item, item.section, run), section: '' }))
    }
    const byId = new Map(items.map((item) => [item.id, item]))
    return [
      ...recents.flatMap((id) => byId.get(id) ?? []).map((item) => rowOf(item, 'Recents', run)),
      ...items.filter(({ id }) => AI_ROW_BY_ID.has(id)).map((item) => rowOf(item, item.section, run)),
    ]
  }
  const sections = new Map<string, { row: ActionRow; rank: number }[]>()
  for (const item of items) {
    const label = t(item.label)
    const alternates = [...(label === item.label ? [] : [item.label]), ...synonymsOf(item.id)]
    const match = matchScore(query, label, alternates)
    if (match === 0) continue
    const row = rowOf(item, item.section, run)
    const often = frecencyOf(frecency, item.label, now)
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
