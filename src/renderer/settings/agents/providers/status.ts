/*
 * Derives a provider's kind, origin and status text from its data. The status texts also serve as
 * values: `ProviderGroups` and `ProviderPage` compare them with literals, so a changed wording has
 * to be changed there too.
 */
import type { ProviderInfo } from '../../../../shared/agents/providers.ts'

export const isModelServer = ({ kind }: Pick<ProviderInfo, 'kind'>): boolean => kind === 'openai-compatible'
/**
 * The origin is read from the id alone, so "custom:x" counts as added by the user, whatever its
 * kind.
 */
export const isAddedByUser = ({ id }: Pick<ProviderInfo, 'id'>): boolean => id.startsWith('custom:')

/** Returns a provider's status as an English text, which is translated when it is shown. */
export function providerStatusText(
  provider: Pick<ProviderInfo, 'kind' | 'available' | 'models' | 'problem' | 'auth'>,
): string {
  if (isModelServer(provider)) {
    if (provider.available) return 'Connected'
    if (provider.problem === 'Key refused') return 'Key refused'
    const isEmpty = provider.models.length > 0 || provider.problem === 'No models loaded'
    return isEmpty ? 'No models loaded' : 'Not running'
  }
  // Providers other than model servers are judged by `auth` alone. Without `auth`, or with a state
  // not listed here, they count as not installed.
  switch (provider.auth?.state) {
    case 'connected':
      return 'Connected'
    case 'signing-in':
      return 'Signing in…'
    case 'signed-out':
      return 'Sign in needed'
    default:
      return 'Not installed'
  }
}

/**
 * Expects the English text from `providerStatusText`; a translated one would not match.
 */
export const isUnavailableStatus = (status: string): boolean =>
  status === 'Not installed' || status === 'Not running'
