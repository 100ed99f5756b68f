import type { ImageRouteEntry } from '../../../../shared/ai/images.ts'
import type { AiSettingsView } from '../../../../shared/ai/settings.ts'

export interface RouteOption {
  value: string
  label: string
  valueLabel?: string
}

const ANTIGRAVITY: RouteOption = {
  value: 'antigravity',
  label: 'Antigravity (Google AI)',
  valueLabel: 'Antigravity',
}

/**
 * Returns the providers from which the user can choose to generate images. Until the list of providers is loaded, these
 * are the default one and those for which the user has stored an API key.
 */
export function imageProviderOptions(
  settings: Pick<AiSettingsView, 'imageKeys'> | null,
  routes: readonly ImageRouteEntry[] | null,
): RouteOption[] {
  if (routes)
    return [
      ANTIGRAVITY,
      ...routes
        .filter(({ available, providerId }) => available && providerId !== ANTIGRAVITY.value)
        .map(({ providerId, label }) => ({ value: providerId, label })),
    ]
  const { openai, gemini } = settings?.imageKeys ?? { openai: false, gemini: false }
  return [
    ANTIGRAVITY,
    ...(openai ? [{ value: 'openai-images', label: 'OpenAI Images' }] : []),
    ...(gemini ? [{ value: 'gemini-images', label: 'Gemini API' }] : []),
  ]
}
