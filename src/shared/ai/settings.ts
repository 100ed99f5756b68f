import { AI_ACTION_LIST, type AiAction } from './actions.ts'

/**
 * Returns how many credits may be used in a month: the lower of the user's and the organisation's limit. Null means
 * that there is no limit.
 */
export function monthlyCreditLimit(
  { stopAtLimit, monthlyCredits }: Pick<AiSettings, 'stopAtLimit' | 'monthlyCredits'>,
  { limit }: { limit: number | null },
): number | null {
  if (!stopAtLimit) return limit
  return Math.min(monthlyCredits, limit ?? monthlyCredits)
}

/** The provider that handles a request, with its model and effort. */
export interface AiRoute {
  providerId: string
  model?: string
  effort?: string
}

export interface AiSettings {
  enabled: boolean
  /** Provider for texts. Null means that one is chosen automatically. */
  text: AiRoute | null
  image: AiRoute | null
  /** Providers for single features. They take precedence over `text` and `image`. */
  actions: Partial<Record<AiAction, AiRoute>>
  monthlyCredits: number
  /** Whether to refuse paid features when the month's credits are used up. */
  stopAtLimit: boolean
  indexForSearch: boolean
}

/**
 * The settings as pages receive them. They don't contain the API keys of image providers, but only whether a key is
 * stored.
 */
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
  // off by default, because the user hasn't chosen a limit
  stopAtLimit: false,
  indexForSearch: true,
  imageKeys: { openai: false, gemini: false },
}

const isText = (value: unknown, most: number): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= most
const asRecord = (value: unknown): Record<string, unknown> | null =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
    ? (value as Record<string, unknown>)
    : null

export function sanitizeRoute(value: unknown): AiRoute | null {
  const { providerId, model, effort } = asRecord(value) ?? {}
  if (!isText(providerId, 100)) return null
  return { providerId, ...(isText(model, 300) && { model }), ...(isText(effort, 20) && { effort }) }
}

/** Returns valid settings. Missing or invalid ones are taken from `fallback`. */
export function sanitizeAiSettings(value: unknown, fallback: AiSettings = DEFAULT_AI_SETTINGS): AiSettings {
  const raw = asRecord(value) ?? {}
  const flag = (name: 'enabled' | 'stopAtLimit' | 'indexForSearch') =>
    typeof raw[name] === 'boolean' ? (raw[name] as boolean) : fallback[name]
  const actions = asRecord(raw.actions) ?? fallback.actions
  const routes = AI_ACTION_LIST.flatMap((name) => {
    const route = sanitizeRoute((actions as Record<string, unknown>)[name])
    return route ? [[name, route] as const] : []
  })
  const credits = raw.monthlyCredits
  return {
    enabled: flag('enabled'),
    text: 'text' in raw ? sanitizeRoute(raw.text) : fallback.text,
    image: 'image' in raw ? sanitizeRoute(raw.image) : fallback.image,
    actions: Object.fromEntries(routes),
    monthlyCredits: Number.isFinite(credits)
      ? Math.min(10_000_000, Math.max(0, Math.round(credits as number)))
      : fallback.monthlyCredits,
    stopAtLimit: flag('stopAtLimit'),
    indexForSearch: flag('indexForSearch'),
  }
}
