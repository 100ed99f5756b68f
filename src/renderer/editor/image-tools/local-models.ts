/** Running AI models on the user's device. */

import type { AiAction } from '../../../shared/ai/actions.ts'
import { creditsFor } from '../../../shared/ai/actions.ts'
import { AiRunError, createCancelledError } from '../../../shared/ai/errors.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { ToolHooks } from './app-hooks.ts'

export async function isModelInstalled({ api }: Pick<ToolHooks, 'api'>, id: string): Promise<boolean> {
  const models = await api?.models().catch(() => null)
  return models?.state.some((one) => one.id === id && one.state === 'ready') ?? false
}

/**
 * Makes sure that a model is on this device. Asks the user before downloading it. If `providerLabel` names an online
 * provider, the user can choose this provider instead; the result is then "provider".
 */
export async function ensureModelDownloaded(
  hooks: Pick<ToolHooks, 'api' | 'confirmDownload' | 'onDownload'>,
  modelId: string,
  signal: AbortSignal,
  providerLabel?: string,
): Promise<'ready' | 'declined' | 'provider'> {
  const { api } = hooks
  if (!api) throw new AiRunError('unsupported', t('Local AI models run in the desktop app.'))
  const { info, state } = await api.models()
  if (state.some((one) => one.id === modelId && one.state === 'ready')) return 'ready'
  const model = info.find((one) => one.id === modelId)
  if (!model) throw new AiRunError('no-model', t("This model isn't available."))
  // If the model is already being downloaded, don't ask. The user has agreed to the download before, perhaps in another
  // window.
  if (!state.some((one) => one.id === modelId && one.state === 'downloading')) {
    const answer = await hooks.confirmDownload(model, providerLabel)
    if (answer === 'no') return 'declined'
    if (answer === 'provider') return 'provider'
  }
  signal.throwIfAborted()
  hooks.onDownload?.(model)
  const stop = () => void api.modelStop({ id: modelId }).catch(() => {})
  signal.addEventListener('abort', stop)
  const final = await api
    .modelDownload({ id: modelId })
    .finally(() => signal.removeEventListener('abort', stop))
  signal.throwIfAborted()
  if (final.state !== 'ready')
    throw new AiRunError('no-model', final.error ?? t("The model couldn't be downloaded."))
  return 'ready'
}

/** Runs `work`, and records its cost or its failure in the usage statistics. */
export async function runAndRecordUsage<Result>(
  hooks: Pick<ToolHooks, 'record'>,
  { action, model, megapixels }: { action: AiAction; model: string; megapixels: number },
  work: () => Promise<Result>,
): Promise<Result> {
  const told = { action, providerId: 'local', model, local: true }
  try {
    const result = await work()
    hooks.record({ ...told, images: 1, credits: creditsFor(action, { megapixels }), ok: true })
    return result
  } catch (error) {
    hooks.record({ ...told, images: 0, credits: 0, ok: false })
    throw error
  }
}

/** Runs an AI action on this device: checks the credits, downloads the model if necessary, and records the cost. */
export async function runWithLocalModel<Result>(
  hooks: ToolHooks,
  usage: { action: AiAction; model: string; megapixels: number },
  signal: AbortSignal,
  work: () => Promise<Result>,
): Promise<Result> {
  await hooks.checkCredits(usage.action)
  if ((await ensureModelDownloaded(hooks, usage.model, signal)) !== 'ready') throw createCancelledError()
  return runAndRecordUsage(hooks, usage, work)
}
