import { AI_ACTION_LIST, type AiAction } from './actions.ts'

/** Credits that may be used in a month, the smallest of what the user and his organisations say; null for any number. */
export function allowanceOf(
  { stopAtLimit, monthlyCredits }: Pick<AiSettings, 'stopAtLimit' | 'monthlyCredits'>,
  { limit }: { limit: number | null },
): number | null {
  if (!stopAtLimit) return limit
  return Math.min(monthlyCredits, limit ?? monthlyCredits)
}

/** Which provider answers, with which of its models. */
export interface AiRoute {
  providerId: string
  model?: string
  effort?: string
}

export interface AiSettings {
  enabled: boolean
  /** Null: chosen by itself. */
  text: AiRoute | null
  image: AiRoute | null
  /** For single actions; they go first. */
  actions: Partial<Record<AiAction, AiRoute>>
  monthlyCredits: number
  /** Refuse what costs something once the month's credits are used up. */
  stopAtLimit: boolean
  indexForSearch: boolean
}

/** As pages see them: of keys only whether there is one. */
export interface AiSettingsView extends AiSettings {
  imageKeys: Record<ImageKeyProvider, boolean>
}

export const IMAGE_KEY_PROVIDERS = ['openai', 'gemini'] as const
export type ImageKeyProvider = (typeof IMAGE_KEY_PROVIDERS)[number]

export const DEFAULT_AI_SETTINGS: AiSettingsView = {
  enabled: true,
  text: null,
  image: null,
  actions: {},
  monthlyCredits: 10_000,
  // nobody is stopped by a limit that nobody set
  stopAtLimit: false,
  indexForSearch: true,
  imageKeys: { openai: false, gemini: false },
}

const isText = (value: unknown, most: number): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= most
const record = (value: unknown): Record<string, unknown> | null =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
    ? (value as Record<string, unknown>)
    : null

export function cleanRoute(value: unknown): AiRoute | null {
  const { providerId, model, effort } = record(value) ?? {}
  if (!isText(providerId, 100)) return null
  return { providerId, ...(isText(model, 300) && { model }), ...(isText(effort, 20) && { effort }) }
}

/** Whatever is missing or wrong is taken from `base`. */
export function cleanSettings(value: unknown, base: AiSettings = DEFAULT_AI_SETTINGS): AiSettings {
  const raw = record(value) ?? {}
  const flag = (name: 'enabled' | 'stopAtLimit' | 'indexForSearch') =>
    typeof raw[name] === 'boolean' ? (raw[name] as boolean) : base[name]
  const actions = record(raw.actions) ?? base.actions
  const routes = AI_ACTION_LIST.flatMap((name) => {
    const route = cleanRoute((actions as Record<string, unknown>)[name])
    return route ? [[name, route] as const] : []
  })
  const credits = raw.monthlyCredits
  return {
    enabled: flag('enabled'),
    text: 'text' in raw ? cleanRoute(raw.text) : base.text,
    image: 'image' in raw ? cleanRoute(raw.image) : base.image,
    actions: Object.fromEntries(routes),
    monthlyCredits: Number.isFinite(credits)
      ? Math.min(10_000_000, Math.max(0, Math.round(credits as number)))
      : base.monthlyCredits,
    stopAtLimit: flag('stopAtLimit'),
    indexForSearch: flag('indexForSearch'),
  }
}
