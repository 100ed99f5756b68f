/** Generating images with an online provider. Requests go through the main process. */
import { creditsFor } from '../../../shared/ai/actions.ts'
import type { AiCalls } from '../../../shared/ai/calls.ts'
import { type AiErrorCode, AiRunError, createCancelledError } from '../../../shared/ai/errors.ts'
import {
  type AiRunUsage,
  type GeneratedImage,
  type ImageAction,
  type ImageRequest,
  numericRatioOf,
  selectImageRoute,
  supportedAspectRatios,
} from '../../../shared/ai/images.ts'
import { type AiRoute, DEFAULT_AI_SETTINGS } from '../../../shared/ai/settings.ts'
import { t } from '../../../shared/i18n/index.ts'
import type { ToolHooks } from './app-hooks.ts'
import type { Base64Image } from './worker/image-files.ts'

let runCount = 0
const newRunId = (action: string): string => `${action}-${Date.now().toString(36)}-${++runCount}`

/** Requests an image from a provider and waits for the result. If the signal is already aborted, nothing is sent. */
function requestImage(
  api: Pick<AiCalls, 'image' | 'cancel' | 'onEvent'>,
  request: ImageRequest,
  signal?: AbortSignal,
): Promise<{ image: GeneratedImage; usage?: AiRunUsage }> {
  if (signal?.aborted) return Promise.reject(createCancelledError())
  return new Promise((done, fail) => {
    let image: GeneratedImage | undefined
    let usage: AiRunUsage | undefined
    let error: AiRunError | undefined
    const stop = () => void api.cancel({ runId: request.runId })
    const off = api.onEvent(({ runId, event }) => {
      if (runId !== request.runId) return
      if (event.type === 'image') image = event
      else if (event.type === 'usage') usage = event.usage
      else if (event.type === 'error') error = new AiRunError(event.code as AiErrorCode, event.message)
      else if (event.type === 'done') {
        end()
        if (event.cancelled) fail(createCancelledError())
        else if (error || !image) fail(error ?? new AiRunError('bad-output', t('No picture came back.')))
        else done({ image, ...(usage && { usage }) })
      }
    })
    const end = () => {
      off()
      signal?.removeEventListener('abort', stop)
    }
    signal?.addEventListener('abort', stop)
    api.image({ request }).catch((refusal: Error) => {
      end()
      fail(refusal instanceof AiRunError ? refusal : new AiRunError('no-provider', refusal.message))
    })
  })
}

export interface ProviderImageRequest {
  action: ImageAction
  route: AiRoute
  prompt?: string
  image?: Base64Image
  mask?: Base64Image
  reference?: Base64Image
  references?: ImageRequest['references']
  aspectRatio?: ImageRequest['aspectRatio']
  size?: { width: number; height: number }
}

/**
 * Returns the provider that an image action will use, and the aspect ratios (width divided by height) that it supports.
 */
export async function chooseImageRoute(
  { api }: Pick<ToolHooks, 'api'>,
  action: ImageAction,
  requestedRoute?: AiRoute,
): Promise<{ route: AiRoute; ratios: number[] }> {
  const settings = (await api?.settings().catch(() => null)) ?? DEFAULT_AI_SETTINGS
  const found = selectImageRoute(settings, { action, route: requestedRoute })
  if (requestedRoute || settings.actions[action] || settings.image) return withSupportedRatios(found)
  // The user hasn't chosen a provider. Use the default provider or, if it isn't available, the first available one.
  const routes = (await api?.imageRoutes().catch(() => [])) ?? []
  const usable = routes.filter(({ available }) => available)
  const own = usable.find(({ providerId }) => providerId === found.providerId) ?? usable[0]
  return withSupportedRatios(own ? { providerId: own.providerId } : found)
}
const withSupportedRatios = (route: AiRoute) => ({
  route,
  ratios: supportedAspectRatios(route.providerId).map(numericRatioOf),
})

/** Errors that occur before a provider has done any work, so there is no cost to record. */
const FREE_ERRORS: readonly string[] = ['cancelled', 'over-limit', 'disabled']

/**
 * Requests an image from a provider and passes it to `readImage`. The cost is recorded exactly once, even if the image
 * turns out to be unreadable.
 */
export async function requestProviderImage<Result>(
  hooks: Pick<ToolHooks, 'api' | 'record'>,
  { image, mask, reference, ...rest }: ProviderImageRequest,
  signal: AbortSignal,
  readImage: (answer: string, made: GeneratedImage & { credits: number }) => Promise<Result>,
): Promise<Result> {
  const { api } = hooks
  if (!api) throw new AiRunError('unsupported', t('AI images are made in the desktop app.'))
  const { action, route } = rest
  const told = { action, providerId: route.providerId, model: route.model, local: false }
  let chargedCredits = 0
  try {
    const request: ImageRequest = {
      ...rest,
      runId: newRunId(action),
      ...(image && { image: image.data, size: { width: image.width, height: image.height } }),
      ...(mask && { mask: mask.data }),
      ...(reference && { reference: reference.data }),
    }
    const made = await requestImage(api, request, signal)
    const { usage } = made
    Object.assign(told, {
      providerId: usage?.providerId ?? told.providerId,
      model: usage?.model ?? told.model,
    })
    chargedCredits = usage?.credits ?? creditsFor(action, { model: route.model })
    const result = await readImage(made.image.data, { ...made.image, credits: chargedCredits }).catch(
      (error) => {
        signal.throwIfAborted()
        throw error instanceof AiRunError ? error : new AiRunError('bad-output', t('No picture came back.'))
      },
    )
    hooks.record({ ...told, images: 1, credits: chargedCredits, ok: true })
    return result
  } catch (error) {
    if (chargedCredits > 0 || !(error instanceof AiRunError && FREE_ERRORS.includes(error.code)))
      hooks.record({ ...told, images: 0, credits: chargedCredits, ok: false })
    throw error
  }
}
