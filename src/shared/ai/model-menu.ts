import type { ProviderInfo } from '../agents/providers.ts'
import { t } from '../i18n/index.ts'
import { firstTextModel } from './default-provider.ts'

/** Converts a provider's list of models to menu options, and the user's choice back to the stored model name. */

export interface EffortOption {
  id: string
  label: string
  /** The model that is stored if the user chooses this effort. */
  model: string
}

export interface ModelOption {
  /**
   * Identifies the menu option: the model's name or, for models that differ only in their effort, the part of the names
   * that they share.
   */
  key: string
  label: string
  efforts: EffortOption[]
  /** Whether the effort is a part of the model's name, because the provider has a separate model for each effort. */
  inSlug: boolean
}

type Provider = Pick<ProviderInfo, 'id' | 'kind' | 'label' | 'models' | 'modelLabels' | 'efforts'>
/**
 * For each provider, the full names of its models, as reported in responses. The entry "default" is for the model that
 * the provider chooses itself.
 */
export type ResolvedNames = Readonly<Record<string, Readonly<Record<string, string>>>>

const VENDOR = /^(?:anthropic|claude|google|gemini|openai)(?:[\s/-]+|$)/i
const ALIAS_LABEL: Readonly<Record<string, string>> = { default: 'Default', auto: 'Automatic' }
const RANK = ['minimal', 'low', 'medium', 'high', 'xhigh', 'max']
const EFFORT_LABEL: Readonly<Record<string, string>> = {
  minimal: 'Minimal',
  low: 'Low',
  medium: 'Medium',
  high: 'High',
  xhigh: 'Extra high',
  max: 'Max',
}

const ownValue = <T>(record: Readonly<Record<string, T>> | undefined, key: string): T | undefined =>
  record && Object.hasOwn(record, key) ? record[key] : undefined
const capitalize = (text: string) => text.charAt(0).toUpperCase() + text.slice(1)

export const effortLabel = (effort: string): string => t(ownValue(EFFORT_LABEL, effort) ?? capitalize(effort))
const effortRank = (id: string) => (RANK.includes(id) ? RANK.indexOf(id) : RANK.length)
const compareEfforts = (a: { id: string }, b: { id: string }) => effortRank(a.id) - effortRank(b.id)

/** Shortens a model's name for menus: "claude-opus-4-1-20260101" becomes "Opus 4.1". */
export function shortModelName(name: string): string {
  const trimmed = name.trim()
  if (/\s/.test(trimmed) || /^[A-Z]/.test(trimmed)) return trimmed.replace(VENDOR, '') || trimmed
  const id = trimmed
    .replace(/\[[^[\]]*\]$/, '')
    .replace(/-\d{8}$/, '')
    .replace(/@.*$/s, '')
  if (!/^(?:claude|gemini)-/i.test(id)) return trimmed
  const words: string[] = []
  for (const piece of id.replace(VENDOR, '').split('-').filter(Boolean)) {
    const last = words.at(-1)
    if (/^\d+$/.test(piece) && last && /^\d+$/.test(last)) words[words.length - 1] = `${last}.${piece}`
    else words.push(capitalize(piece))
  }
  return words.join(' ') || trimmed
}

/** Separates the effort from a model's name if it ends with one, such as "-high". */
function splitOffEffort(model: string, label?: string): { key: string; name: string; effort?: string } {
  const [, key, effort] = /^(.+)-(low|medium|high)$/.exec(model) ?? []
  if (!key) return { key: model, name: label ?? model }
  return { key, name: label?.replace(/\s*\((?:low|medium|high)\)$/i, '') ?? key, effort }
}

const hasEffortInModelName = ({ kind, efforts = [] }: Provider) =>
  kind === 'antigravity' && efforts.length === 0
const modelNamesOf = ({ models }: Provider) => (models.length > 0 ? models : [''])

export function modelOptions(provider: Provider, resolvedNames: ResolvedNames = {}): ModelOption[] {
  if (hasEffortInModelName(provider)) return modelOptionsByFamily(provider)
  const { efforts = [] } = provider
  const models = modelNamesOf(provider)
  const labels = models.map((model) => modelLabelOf(provider, model, resolvedNames))
  // an agent's default model is also in its list; if both got the same label, users couldn't tell them apart
  const isAmbiguous = (label: string) => labels.indexOf(label) !== labels.lastIndexOf(label)
  return models.map((model, i) => ({
    key: model,
    label: isAmbiguous(labels[i]!) ? modelLabelOf(provider, model) : labels[i]!,
    inSlug: false,
    efforts: efforts.map((id) => ({ id, label: effortLabel(id), model })).sort(compareEfforts),
  }))
}

function modelOptionsByFamily(provider: Provider): ModelOption[] {
  const found = new Map<string, ModelOption>()
  for (const model of modelNamesOf(provider)) {
    const { key, name, effort } = splitOffEffort(model, ownValue(provider.modelLabels, model))
    const option = found.get(key) ?? {
      key,
      label: shortModelName(name) || provider.label,
      efforts: [],
      inSlug: true,
    }
    found.set(key, option)
    if (effort) option.efforts.push({ id: effort, label: effortLabel(effort), model })
  }
  for (const { efforts } of found.values()) efforts.sort(compareEfforts)
  return [...found.values()]
}

function modelLabelOf(provider: Provider, model: string, resolvedNames: ResolvedNames = {}): string {
  const real = ownValue(ownValue(resolvedNames, provider.id), model || 'default')
  if (real) return shortModelName(real)
  if (!model) return provider.label
  const label = ownValue(provider.modelLabels, model)
  if (label) return shortModelName(label)
  const alias = ownValue(ALIAS_LABEL, model)
  if (alias) return t(alias)
  return provider.kind === 'openai-compatible' ? model : capitalize(model)
}

const firstEffort = ({ efforts: listed = [] }: Provider, { efforts }: ModelOption) =>
  efforts.find(({ id }) => id === listed[0])

/**
 * Returns the menu options for the stored model and effort. `option` or `effort` is missing if the provider has no
 * matching one.
 */
export function resolveModelOption(
  provider: Provider,
  model?: string,
  effort?: string,
  resolvedNames?: ResolvedNames,
): { option?: ModelOption; effort?: EffortOption } {
  const options = modelOptions(provider, resolvedNames)
  const wanted = model ?? firstTextModel(provider.models) ?? ''
  if (!wanted && provider.models.length > 0) return {}
  const chosen = (option: ModelOption) =>
    option.efforts.find(({ id }) => id === effort) ?? firstEffort(provider, option) ?? option.efforts[0]
  for (const option of options) {
    const inSlug = option.inSlug ? option.efforts.find((each) => each.model === wanted) : undefined
    if (inSlug) return { option, effort: inSlug }
    if (option.key === wanted) return { option, effort: option.inSlug ? undefined : chosen(option) }
  }
  const [option] = options
  if (!option) return {}
  const { efforts, inSlug } = option
  if (!inSlug) return { option, effort: chosen(option) }
  return { option, effort: efforts.find((each) => each.model === provider.models[0]) ?? efforts[0] }
}

/** Returns the model and effort to store when the user picks an option. */
export function modelForOption(
  provider: Provider,
  optionKey: string,
  effort?: string,
  resolvedNames?: ResolvedNames,
): { model: string; effort?: string } {
  const option = modelOptions(provider, resolvedNames).find((each) => each.key === optionKey)
  if (!option) return { model: optionKey }
  const { efforts, inSlug } = option
  const picked =
    efforts.find(({ id }) => id === effort) ??
    (inSlug ? efforts.find(({ model }) => model === provider.models[0]) : firstEffort(provider, option)) ??
    efforts.find(({ id }) => id === 'medium') ??
    efforts[0]
  return { model: picked?.model ?? optionKey, ...(picked && { effort: picked.id }) }
}
