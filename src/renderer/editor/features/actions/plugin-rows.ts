import { t } from '../../../../shared/i18n/index.ts'
import { normalizeForSearch } from '../../../../shared/store/browse.ts'
import type {
  PluginCommands,
  PluginMenuItem,
  PluginParameter,
  PluginReference,
  PluginService,
} from '../../plugins/service.ts'
import { fuzzyScore } from './matching.ts'

export interface PluginRow {
  key: string
  label: string
  section: string
  ref: PluginReference
  /** The command in the plugin's menu that this row runs. Empty if the row runs the plugin itself. */
  command: string
  parameters: readonly PluginParameter[] | null
  /** The reason why the plugin can't run in this file, or null if it can. */
  disabled: string | null
}

const parametersOf = (manifest: PluginCommands | null) =>
  manifest?.parameters?.length ? manifest.parameters : null

/** Returns a row for each command in a plugin's menu, including those in submenus. */
function pluginCommandRows(
  manifest: PluginCommands,
  ref: PluginReference,
  section: string,
  disabled: string | null,
): PluginRow[] {
  const walk = (items: readonly PluginMenuItem[], path: readonly string[]): PluginRow[] =>
    items.flatMap((item) => {
      if ('separator' in item) return []
      const names = [...path, item.name]
      if ('menu' in item) return walk(item.menu, names)
      const key = `${section}:${ref.id}:${item.command}`
      const parameters = item.parameters?.length ? item.parameters : parametersOf(manifest)
      return [{ key, label: names.join(' › '), section, ref, command: item.command, parameters, disabled }]
    })
  return walk(manifest.menu ?? [], [ref.name])
}

/** Scores a plugin's name for a search text. Of two equally good matches, the shorter name gets the higher score. */
const pluginScore = (label: string, query: string): number => {
  const raw = fuzzyScore(label, query)
  return raw === 0 ? 0 : raw + 1 / (1 + label.length)
}

/**
 * At least this many letters of a plugin's name have to be typed before the plugin is listed first. Fewer letters could
 * just as well be the start of a command's name.
 */
const MIN_LETTERS_OF_NAME = 4

/**
 * Whether the search text is the name of a plugin or at least the first half of it. Then the plugin is listed first, so
 * that Enter runs it.
 */
export const isPluginNameTyped = ({ ref }: Pick<PluginRow, 'ref'>, query: string): boolean => {
  const [name, typed] = [normalizeForSearch(ref.name), normalizeForSearch(query.trim())]
  return (
    name === typed ||
    (typed.length >= Math.max(MIN_LETTERS_OF_NAME, name.length / 2) && name.startsWith(typed))
  )
}

export function pluginRows(service: PluginService, query: string, orgName?: string): PluginRow[] {
  const { recents, saved, development, organization, orgName: name } = service.get()
  const from = t('From {name}', { name: orgName ?? name ?? t('your organization') })
  const row = (ref: PluginReference, section: string, disabled: string | null = null): PluginRow => ({
    key: `${section}:${ref.source.type}:${ref.id}`,
    label: ref.name,
    section,
    ref,
    command: '',
    parameters: parametersOf(service.manifestOf(ref.id)),
    disabled,
  })
  const typed = query.trim().toLowerCase()
  if (!typed)
    return [
      ...recents.map((ref) => row(ref, t('Recents'))),
      ...saved.map((ref) => row(ref, t('Saved'))),
      ...development.map(({ ref, disabled }) => row(ref, t('Development'), disabled)),
      ...organization.map(({ ref, disabled }) => row(ref, from, disabled)),
    ]
  const rows = new Map<string, PluginRow>()
  for (const { ref, disabled } of service.entries()) {
    const section = ref.source.type === 'development' ? t('Development') : from
    const manifest = service.manifestOf(ref.id)
    const commands = manifest ? pluginCommandRows(manifest, ref, section, disabled) : []
    for (const each of [row(ref, section, disabled), ...commands])
      if (!rows.has(each.key)) rows.set(each.key, each)
  }
  return [...rows.values()]
    .map((each) => ({ each, score: pluginScore(each.label, typed) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .map(({ each }) => each)
}
