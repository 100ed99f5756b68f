/*
 * Turns the event stream of one run into a single promise. Usage, error and result events are only
 * remembered, and `done` decides the outcome from them. A run that fails to start, or a signal
 * that is already aborted, rejects without waiting for `done`. Each of these endings removes the
 * listeners before it settles the promise.
 */
import { AI_MESSAGES, type AiErrorCode, AiRunError, createCancelledError } from '../../../shared/ai/errors.ts'
import type { AiRunUsage } from '../../../shared/ai/images.ts'
import type { AiEvent, AiRunRequest } from '../../../shared/ai/runs.ts'

/** Interface to the main process, which sends requests to AI models. */
export interface AiRunApi {
  run(request: AiRunRequest): Promise<unknown>
  cancel(of: { runId: string }): unknown
  onEvent(listener: (told: { runId: string; event: AiEvent }) => void): () => void
}

export interface AiRunResult {
  text: string
  json?: unknown
  usage?: AiRunUsage
}

/**
 * Accepts any thrown value, even null. A code that isn't an own key of `AI_MESSAGES` becomes
 * `no-provider`: a thrown string 'x' gives that code with the message 'x'.
 */
const toRunError = (error: unknown): AiRunError => {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown }
  const isKnown = typeof code === 'string' && Object.hasOwn(AI_MESSAGES, code)
  return new AiRunError(isKnown ? (code as AiErrorCode) : 'no-provider', String(message ?? error))
}

/**
 * Sends a request to an AI model and resolves with the complete result. Rejects with an `AiRunError`. `onEvent`
 * receives all events until then.
 */
export function runAiRequest(
  api: AiRunApi,
  request: AiRunRequest,
  { signal, onEvent }: { signal?: AbortSignal; onEvent?: (event: AiEvent) => void } = {},
): Promise<AiRunResult> {
  const { runId } = request
  return new Promise((resolve, reject) => {
    let usage: AiRunUsage | undefined
    let result: AiRunResult | undefined
    let failure: AiRunError | undefined
    const abort = () => void api.cancel({ runId })
    // Listen before the run starts, so that no early event is missed.
    const off = api.onEvent((told) => {
      if (told.runId !== runId) return
      const { event } = told
      onEvent?.(event)
      if (event.type === 'usage') usage = event.usage
      else if (event.type === 'error') failure = new AiRunError(event.code, event.message)
      else if (event.type === 'result')
        result = { text: event.text, ...(event.json !== undefined && { json: event.json }) }
      else if (event.type === 'done') {
        end()
        // The order matters: cancellation outweighs an error, and an error outweighs a result.
        if (event.cancelled) reject(createCancelledError())
        else if (failure || !result) reject(failure ?? new AiRunError('bad-output', 'No answer.'))
        else resolve({ ...result, ...(usage && { usage }) })
      }
    })
    const end = () => {
      off()
      signal?.removeEventListener('abort', abort)
    }
    // A signal that is already aborted doesn't fire `abort` again, so it has to be checked here,
    // before the run starts.
    if (signal?.aborted) {
      end()
      return reject(createCancelledError())
    }
    signal?.addEventListener('abort', abort)
    // The resolved value is ignored, since the answer arrives through events.
    api.run(request).catch((error: unknown) => {
      end()
      reject(toRunError(error))
    })
  })
}
