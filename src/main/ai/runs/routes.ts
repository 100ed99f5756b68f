import type { AiAction } from '../../../shared/ai/actions.ts'
import { selectDefaultProvider } from '../../../shared/ai/default-provider.ts'
import { AiError } from '../../../shared/ai/errors.ts'
import type { AiRoute, AiSettings } from '../../../shared/ai/settings.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { CliSpec } from '../cli/spec.ts'
import { findCliSpec } from '../cli/specs.ts'
import { chooseModel, type ModelServer } from '../servers/models.ts'

export type ResolvedRoute =
  | { kind: 'cli'; providerId: string; spec: CliSpec; path: string; model?: string; effort?: string }
  | { kind: 'server'; providerId: string; label: string; baseUrl: string; apiKey?: string; model: string }

/** Information about the providers that can respond. */
export interface ProviderInfoSource {
  providers(): Promise<{ id: string; available: boolean; models: string[] }[]>
  /** Returns the model that was chosen for chats, by provider. */
  savedModels(): Promise<Readonly<Record<string, string>>>
  /** Returns the path of an agent's program, or null if it isn't installed. */
  cliPath(spec: CliSpec): Promise<string | null>
  serverRoute(id: string): Promise<(ModelServer & { apiKey?: string }) | null>
}

export async function resolveProviderAndModel(
  action: AiAction,
  requestedRoute: AiRoute | undefined,
  settings: Pick<AiSettings, 'actions' | 'text'>,
  providerSource: ProviderInfoSource,
): Promise<ResolvedRoute> {
  const route =
    requestedRoute ??
    settings.actions[action] ??
    settings.text ??
    (await chooseDefaultProvider(providerSource))
  const { providerId, effort } = route
  const saved = await providerSource.savedModels()
  const kept = Object.hasOwn(saved, providerId) ? saved[providerId] : undefined
  const spec = findCliSpec(providerId)
  if (spec) {
    const agent = spec.label
    if (!spec.oneShot) throw new AiError('unsupported', t("{agent} can't run AI actions.", { agent }))
    const path = await providerSource.cliPath(spec)
    if (!path) throw new AiError('no-provider', t("{agent} isn't installed on this computer.", { agent }))
    const model = route.model ?? kept
    return { kind: 'cli', providerId, spec, path, ...(model && { model }), ...(effort && { effort }) }
  }
  const server = await providerSource.serverRoute(providerId)
  if (!server && providerId === 'local')
    throw new AiError('unsupported', t('Text actions need a model provider, not a local model.'))
  if (!server)
    throw new AiError('no-provider', t("That AI provider isn't set up any more. Pick one in Settings › AI."))
  const { label, baseUrl, apiKey } = server
  const model = await chooseModel(server, [route.model, kept])
  if (!model) throw new AiError('no-model', t('{agent} has no model loaded.', { agent: label }))
  return { kind: 'server', providerId, label, baseUrl, ...(apiKey && { apiKey }), model }
}

async function chooseDefaultProvider({ providers }: ProviderInfoSource): Promise<AiRoute> {
  const provider = selectDefaultProvider(await providers())
  if (provider) return { providerId: provider.id }
  throw new AiError(
    'no-provider',
    t('No AI provider is connected. Pick one in Settings › AI, or set up an agent in Settings › Agents.'),
  )
}
