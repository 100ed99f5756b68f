import type { AiAction } from '../../../shared/ai/actions.ts'
import { firstProvider } from '../../../shared/ai/automatic.ts'
import { AiError } from '../../../shared/ai/errors.ts'
import type { AiRoute, AiSettings } from '../../../shared/ai/settings.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { CliSpec } from '../cli/spec.ts'
import { cliSpec } from '../cli/specs.ts'
import { listModels, type ModelServer } from '../servers/models.ts'

const LISTING_MS = 3000

export type ResolvedRoute =
  | { kind: 'cli'; providerId: string; spec: CliSpec; path: string; model?: string; effort?: string }
  | { kind: 'server'; providerId: string; label: string; baseUrl: string; apiKey?: string; model: string }

/** What is known of those who can answer. */
export interface Answerers {
  providers(): Promise<{ id: string; available: boolean; models: string[] }[]>
  /** Of each provider, the model that was chosen for chats. */
  savedModels(): Promise<Readonly<Record<string, string>>>
  /** Null where none of its programs is installed. */
  cliPath(spec: CliSpec): Promise<string | null>
  serverRoute(id: string): Promise<(ModelServer & { apiKey?: string }) | null>
}

export async function resolveRoute(
  action: AiAction,
  asked: AiRoute | undefined,
  settings: Pick<AiSettings, 'actions' | 'text'>,
  answerers: Answerers,
): Promise<ResolvedRoute> {
  const route = asked ?? settings.actions[action] ?? settings.text ?? (await automatic(answerers))
  const { providerId, effort } = route
  const saved = await answerers.savedModels()
  const model = route.model ?? (Object.hasOwn(saved, providerId) ? saved[providerId] : undefined)
  const spec = cliSpec(providerId)
  if (spec) {
    const agent = spec.label
    if (!spec.oneShot) throw new AiError('unsupported', t("{agent} can't run AI actions.", { agent }))
    const path = await answerers.cliPath(spec)
    if (!path) throw new AiError('no-provider', t("{agent} isn't installed on this computer.", { agent }))
    return { kind: 'cli', providerId, spec, path, ...(model && { model }), ...(effort && { effort }) }
  }
  const server = await answerers.serverRoute(providerId)
  if (!server && providerId === 'local')
    throw new AiError('unsupported', t('Text actions need a model provider, not a local model.'))
  if (!server)
    throw new AiError('no-provider', t("That AI provider isn't set up any more. Pick one in Settings › AI."))
  const { label, baseUrl, apiKey } = server
  const chosen = model ?? (await listModels(baseUrl, { apiKey, timeoutMs: LISTING_MS }).catch(() => []))[0]
  if (!chosen) throw new AiError('no-model', t('{agent} has no model loaded.', { agent: label }))
  return { kind: 'server', providerId, label, baseUrl, ...(apiKey && { apiKey }), model: chosen }
}

async function automatic({ providers }: Answerers): Promise<AiRoute> {
  const provider = firstProvider(await providers())
  if (provider) return { providerId: provider.id }
  throw new AiError(
    'no-provider',
    t('No AI provider is connected. Pick one in Settings › AI, or set up an agent in Settings › Agents.'),
  )
}
